import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'

import {
  ONNXRUNTIME_NODE_VERSION,
  onnxRuntimeBinaryService,
} from '@main/local-models/onnxRuntimeBinaryService'

import { closeServer } from './closeServer'
import { makeEmbeddingModel } from './tinyOnnx'

const LETTERS = 'abcdefghijklmnopqrstuvwxyz'.split('')
const WORDS = ['[UNK]', '[END]', ...LETTERS, ...LETTERS.map((letter) => `##${letter}`)]

/** Every letter is a token, and each text ends with one more. */
const tokenizer = {
  version: '1.0',
  normalizer: { type: 'Lowercase' },
  pre_tokenizer: { type: 'Whitespace' },
  post_processor: {
    type: 'TemplateProcessing',
    single: [{ Sequence: { id: 'A', type_id: 0 } }, { SpecialToken: { id: '[END]', type_id: 0 } }],
    pair: [],
    special_tokens: { '[END]': { id: '[END]', ids: [1], tokens: ['[END]'] } },
  },
  added_tokens: [],
  decoder: { type: 'WordPiece', prefix: '##', cleanup: false },
  model: {
    type: 'WordPiece',
    unk_token: '[UNK]',
    continuing_subword_prefix: '##',
    max_input_chars_per_word: 100_000,
    vocab: Object.fromEntries(WORDS.map((word, at) => [word, at])),
  },
}

const MODEL = 'onnx/model_quantized.onnx'
const files: Readonly<Record<string, Buffer>> = {
  'config.json': Buffer.from('{}'),
  'tokenizer_config.json': Buffer.from('{}'),
  'tokenizer.json': Buffer.from(JSON.stringify(tokenizer)),
  [MODEL]: makeEmbeddingModel(WORDS.length, 1024),
}

const hash = (algorithm: string, ...parts: (string | Buffer)[]) =>
  parts.reduce((sum, part) => sum.update(part), createHash(algorithm)).digest('hex')

/** As the hub tells of them: a large file with its own sum, the others with that of git. */
const list = () =>
  Object.entries(files).map(([name, content]) => ({
    type: 'file',
    path: name,
    size: content.length,
    oid: hash('sha1', `blob ${content.length}\0`, content),
    ...(name === MODEL && { lfs: { oid: hash('sha256', content), size: content.length } }),
  }))

type Fault = 'cut' | 'damaged' | 'stuck'

/** A hub with an embedding model of a few kilobytes, and a registry with the real runtime. */
export async function startModelHub() {
  const hub = {
    url: '',
    /** What goes wrong with the model's largest file. */
    fault: undefined as Fault | undefined,
    downloads: 0,
    stop: () => closeServer(http),
  }
  const http = createServer((request, response) => {
    const url = request.url!
    if (url.startsWith('/api/models/')) return response.end(JSON.stringify(list()))
    if (url.endsWith('.tgz')) return response.end(readFileSync(fetchRuntimePackage()))
    const name = url.split('/resolve/main/')[1] ?? ''
    const content = files[name]
    if (!content) return response.writeHead(404).end()
    response.writeHead(200, { 'content-length': content.length })
    if (name !== MODEL) return response.end(content)
    hub.downloads += 1
    const half = content.length >> 1
    if (hub.fault === 'damaged') {
      const damaged = Buffer.from(content)
      damaged[half]! ^= 1
      return response.end(damaged)
    }
    if (!hub.fault) return response.end(content)
    return response.write(content.subarray(0, half), () => hub.fault === 'cut' && response.destroy())
  })
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  hub.url = `http://127.0.0.1:${(http.address() as AddressInfo).port}`
  return hub
}

const RUNTIME_CACHE = path.resolve('node_modules/.cache/onnxruntime')

/** Fetched once with npm: it is the real one, and large. */
function fetchRuntimePackage(): string {
  const file = path.join(RUNTIME_CACHE, `onnxruntime-node-${ONNXRUNTIME_NODE_VERSION}.tgz`)
  if (!existsSync(file)) {
    mkdirSync(RUNTIME_CACHE, { recursive: true })
    const args = ['pack', `onnxruntime-node@${ONNXRUNTIME_NODE_VERSION}`, '--pack-destination', RUNTIME_CACHE]
    execFileSync('npm', args, { shell: process.platform === 'win32' })
  }
  return file
}

/** Gives a profile the runtime as if it had downloaded it. */
export function provideRuntime(): void {
  const unpacked = path.join(RUNTIME_CACHE, 'package/bin/napi-v6', process.platform, process.arch)
  const archive = fetchRuntimePackage()
  if (!existsSync(unpacked)) execFileSync('tar', ['xzf', archive, '-C', RUNTIME_CACHE])
  mkdirSync(path.dirname(onnxRuntimeBinaryService.folder), { recursive: true })
  symlinkSync(unpacked, onnxRuntimeBinaryService.folder, 'junction')
}

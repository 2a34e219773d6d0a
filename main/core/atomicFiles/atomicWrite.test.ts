import { execFileSync, spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'

import { bundleProgram } from '@tests/support/ownProcess'
import { afterAll, beforeEach, describe, expect, it } from 'vitest'

import {
  copy,
  createAtomicWriteStream,
  prepareAtomicCopyStream,
  prepareAtomicDownload,
} from './atomicStreams'
import {
  atomicWriteFile,
  atomicWriteFileSync,
  atomicWriteIfUnchanged,
  prepareAtomicWrite,
} from './atomicWrite'
import { createContentHasherDigest, hash } from './contentHash'
import { PathStaleVersionError, readFileVersion } from './fileVersion'
import { removeStrayTemporaries } from './temporaryFiles'

const root = mkdtempSync(path.join(os.tmpdir(), 'atomic-test-'))
afterAll(() => rmSync(root, { recursive: true, force: true }))

let folder: string
let target: string
beforeEach(() => {
  folder = mkdtempSync(path.join(root, 'case-'))
  target = path.join(folder, 'file.txt')
  writeFileSync(target, 'old')
})
const content = () => readFileSync(target, 'utf8')

describe('a prepared write', () => {
  it('leaves the target alone until it is committed, and after that too', async () => {
    const prepared = await prepareAtomicWrite(target, 'ä')
    expect([content(), prepared.size, prepared.contentHash]).toEqual([
      'old',
      2,
      createContentHasherDigest(Buffer.from('ä')),
    ])
    expect(await prepared.commit()).toEqual(await readFileVersion(target))
    await prepared.abort()
    expect([content(), readdirSync(folder)]).toEqual(['ä', ['file.txt']])
  })

  it('keeps every byte of a long text, and the mode it was given', async () => {
    // A pair of surrogates lies across every place where the text could be cut.
    const text = 'x' + '😀'.repeat(1_200_000)
    await atomicWriteFile(target, text, { mode: 0o600 })
    expect(content() === text).toBe(true)
    expect(statSync(target).mode & 0o777).toBe(process.platform === 'win32' ? 0o666 : 0o600)
  })

  it('fails without a trace where the folder is missing or the target is one', async () => {
    await expect(atomicWriteFile(path.join(folder, 'no/file'), '')).rejects.toMatchObject({ code: 'ENOENT' })
    mkdirSync(path.join(folder, 'taken/full'), { recursive: true })
    await expect(atomicWriteFile(path.join(folder, 'taken'), '')).rejects.toThrow()
    expect(() => atomicWriteFileSync(path.join(folder, 'taken'), '')).toThrow()
    expect(readdirSync(folder).toSorted()).toEqual(['file.txt', 'taken'])
  })
})

describe('a write that expects a version', () => {
  it('is refused when the file has changed, and leaves it as it is', async () => {
    const known = await readFileVersion(target)
    writeFileSync(target, 'theirs')
    const refusal = await atomicWriteIfUnchanged(target, 'mine', known).catch((error: unknown) => error)
    expect(refusal).toBeInstanceOf(PathStaleVersionError)
    expect(refusal).toMatchObject({ path: target, expected: known, current: await readFileVersion(target) })
    expect([content(), readdirSync(folder)]).toEqual(['theirs', ['file.txt']])

    const next = await atomicWriteIfUnchanged(target, 'mine', await readFileVersion(target))
    expect([content(), next]).toEqual(['mine', await readFileVersion(target)])
  })

  it('compares the content where the disk knows only whole seconds', async () => {
    const second = new Date(1_700_000_000_000)
    utimesSync(target, second, second)
    const known = await readFileVersion(target)
    const contentHash = await hash(target)
    writeFileSync(target, 'new')
    utimesSync(target, second, second)
    await expect(atomicWriteIfUnchanged(target, 'mine', known, contentHash)).rejects.toThrow(
      PathStaleVersionError,
    )
    await atomicWriteIfUnchanged(target, 'mine', known)
    expect(content()).toBe('mine')
  })
})

describe('a stream', () => {
  it('replaces the target when it has finished, or leaves no trace', async () => {
    const stream = createAtomicWriteStream(target)
    stream.write('new ')
    await new Promise<void>((resolve) => stream.end('text', resolve))
    expect(content()).toBe('new text')

    const aborted = createAtomicWriteStream(target)
    await new Promise((resolve) => aborted.write('half', resolve))
    await aborted.abort()
    expect([content(), readdirSync(folder), aborted.destroyed]).toEqual(['new text', ['file.txt'], true])
  })

  it('copies a file with its right to be run, and stops when told to', async () => {
    const source = path.join(folder, 'source')
    const bytes = randomBytes(3_000_000)
    writeFileSync(source, bytes, { mode: 0o755 })
    await copy(source, target)
    expect(readFileSync(target).equals(bytes)).toBe(true)
    if (process.platform !== 'win32') expect(statSync(target).mode & 0o111).toBe(0o111)

    await expect(prepareAtomicCopyStream(source, target, AbortSignal.abort())).rejects.toThrow('abort')
    await expect(prepareAtomicCopyStream(`${source}?`, target)).rejects.toMatchObject({ code: 'ENOENT' })
    expect(readdirSync(folder).toSorted()).toEqual(['file.txt', 'source'])
  })

  it('downloads, and keeps nothing of an answer that fails or breaks off', async () => {
    const server = http.createServer((request, response) => {
      if (request.url === '/missing') return response.writeHead(404).end('no')
      if (request.url === '/file') return response.end('bytes')
      if (request.url === '/moved') return response.writeHead(302, { Location: '/file' }).end()
      response.writeHead(200, { 'Content-Length': 100 })
      response.write('bytes', () => response.destroy())
    })
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

    await (await prepareAtomicDownload(`${url}/file`, target)).commit()
    expect(content()).toBe('bytes')
    const refuse = (address: string) => {
      if (address.endsWith('/file')) throw new Error('refused')
    }
    await expect(prepareAtomicDownload(`${url}/moved`, target, refuse)).rejects.toThrow('refused')
    await (await prepareAtomicDownload(`${url}/moved`, target)).commit()
    await expect(prepareAtomicDownload(`${url}/missing`, target)).rejects.toThrow(
      `download(${url}/missing): HTTP 404 Not Found`,
    )
    await expect(prepareAtomicDownload(`${url}/broken`, target)).rejects.toThrow()
    expect([content(), readdirSync(folder)]).toEqual(['bytes', ['file.txt']])
    server.close()
  })
})

describe('on bad days', () => {
  it('a full disk leaves the old file', async ({ skip }) => {
    const isMounted = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=256k', 'tmpfs', folder]).status === 0
    if (!isMounted) skip('Only root may mount a small disk')
    try {
      writeFileSync(target, 'old')
      const tooMuch = randomBytes(1_000_000)
      await expect(atomicWriteFile(target, tooMuch)).rejects.toMatchObject({ code: 'ENOSPC' })
      expect(() => atomicWriteFileSync(target, tooMuch)).toThrow('ENOSPC')
      const stream = createAtomicWriteStream(target)
      const failure = new Promise<Error>((resolve) => stream.on('error', resolve))
      stream.end(tooMuch)
      expect(await failure).toMatchObject({ code: 'ENOSPC' })
      await stream.abort()
      expect([content(), readdirSync(folder)]).toEqual(['old', ['file.txt']])
    } finally {
      execFileSync('umount', [folder])
    }
  })

  it('a kill before the rename leaves the old file, and its remains are found', async () => {
    const built = await bundleProgram(
      path.join(import.meta.dirname, 'atomicWrite.ts'),
      path.join(root, 'built'),
    )
    const script = `
      const { prepareAtomicWrite } = await import(process.argv[1])
      await prepareAtomicWrite(process.argv[2], 'new')
      process.kill(process.pid, 'SIGKILL')`
    const run = spawnSync(process.execPath, ['--input-type=module', '-e', script, built, target])
    expect([run.stderr.toString(), run.signal]).toEqual(['', 'SIGKILL'])

    const mine = await prepareAtomicWrite(path.join(folder, 'other'), 'kept')
    expect(content()).toBe('old')
    await removeStrayTemporaries(folder)
    expect(readdirSync(folder).toSorted()).toEqual([path.basename(mine.temporary), 'file.txt'])
  })
})

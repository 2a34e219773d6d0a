import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'

import { Document, Packer, Paragraph } from 'docx'

import { application } from '@main/core/application'
import { knowledgeItemService } from '@main/data/knowledge/KnowledgeItemService'

import { testKnowledge } from '../support/testKnowledge'
import type { Benchmark } from './types'

const PIECES = 100_000
const PIECES_A_DOCUMENT = 500
const DIMENSIONS = 1536
const DOCUMENTS = 1000
const PAGES = 10
const ROUNDS = 20

const knowledge = await testKnowledge()
process.once('exit', () => rmSync(knowledge.folder, { recursive: true, force: true }))

/** The same texts each time. */
let seed = 1
const random = () => (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647
const WORDS = Array.from({ length: 20_000 }, () =>
  Array.from({ length: 3 + random() * 7 }, () => 'etaoinshrdlu'[Math.floor(random() * 12)]).join(''),
)
/** Few words are frequent, as in any language. */
const word = () => WORDS[Math.floor(WORDS.length ** random())]!
const sentence = () => `${Array.from({ length: 12 }, word).join(' ')}. `
const text = (letters: number) => {
  let all = ''
  while (all.length < letters) all += sentence()
  return all
}
const vector = () => Array.from({ length: DIMENSIONS }, () => random() - 0.5)

// ---- a large index ----------------------------------------------------------------------------------------

const stores = application.get('KnowledgeVectorStoreService')
const store = await stores.getIndexStore(knowledge.base)
for (let document = 0; document < PIECES / PIECES_A_DOCUMENT; document += 1) {
  const pieces = Array.from({ length: PIECES_A_DOCUMENT }, () => text(800))
  const { chunks } = await stores.chunk(
    { chunkSize: 1_000_000, chunkOverlap: 0, chunkStrategy: 'structured', chunkSeparator: '' },
    pieces.map((piece) => ({ text: piece })),
  )
  await store.rebuildMaterial(`document-${document}`, {
    material: { relativePath: `${document}.md` },
    content: { text: pieces.join('\n\n') },
    units: chunks.map(({ unitIndex, charStart, charEnd }) => ({
      unitType: 'chunk',
      unitIndex,
      charStart,
      charEnd,
    })),
    usesEmbeddings: true,
    embeddings: chunks.map(({ hash }) => ({ embeddingTextHash: hash, vector: vector() })),
  })
}
// As after a start.
await knowledge.restart()

let memory = 0
let first = 0

async function search(): Promise<number> {
  const before = process.memoryUsage.rss()
  const reopened = await application.get('KnowledgeVectorStoreService').getIndexStore(knowledge.base)
  const times: number[] = []
  for (let round = 0; round <= ROUNDS; round += 1) {
    const start = performance.now()
    const queryText = Array.from({ length: 6 }, word).join(' ')
    const found = await reopened.search({ mode: 'hybrid', queryText, queryEmbedding: vector(), topK: 24 })
    times.push(performance.now() - start)
    if (found.length !== 24) throw new Error(`Found ${found.length}`)
  }
  first = times.shift()!
  memory = (process.memoryUsage.rss() - before) / 1024 ** 2
  return times.toSorted((a, b) => a - b)[ROUNDS / 2]!
}

// ---- many documents ---------------------------------------------------------------------------------------

let longestStop = 0

async function index(): Promise<number> {
  const folder = path.join(knowledge.folder, 'documents')
  mkdirSync(folder)
  for (let at = 0; at < DOCUMENTS; at += 1) {
    const pages = Array.from({ length: PAGES }, () => text(3000))
    if (at % 2) {
      const children = pages.map((page) => new Paragraph({ text: page, pageBreakBefore: true }))
      writeFileSync(
        path.join(folder, `${at}.docx`),
        await Packer.toBuffer(new Document({ sections: [{ children }] })),
      )
    } else writeFileSync(path.join(folder, `${at}.pdf`), makePdf(pages))
  }
  const service = application.get('KnowledgeService')
  const base = await service.createBase({ name: 'Many' })
  const stops = monitorEventLoopDelay({ resolution: 1 })
  stops.enable()
  const start = performance.now()
  await service.addItems(base.id, [{ type: 'directory', data: { source: folder as never } }])
  const [folderItem] = service.listRootItems(base.id)
  for (;;) {
    await new Promise((resolve) => setTimeout(resolve, 200))
    const { status, error } = knowledgeItemService.getById(folderItem!.id)
    if (status === 'failed') throw new Error(error!)
    if (status === 'completed') break
  }
  const seconds = (performance.now() - start) / 1000
  stops.disable()
  longestStop = stops.max / 1e6
  return seconds
}

function makePdf(pages: string[]): Buffer {
  const objects = pages.map((page, at) => {
    const lines = page.match(/.{1,90}(?: |$)/g)!.map((line) => `(${line}) Tj T*`)
    const content = `BT /F 9 Tf 12 TL 30 800 Td ${lines.join('\n')} ET`
    const id = 10 + at * 2
    return `${id} 0 obj <</Type/Page /Parent 2 0 R /MediaBox[0 0 595 842] /Contents ${id + 1} 0 R
      /Resources<</Font<</F 3 0 R>>>>>> endobj
      ${id + 1} 0 obj <</Length ${content.length}>> stream\n${content}\nendstream endobj`
  })
  const kids = pages.map((_page, at) => `${10 + at * 2} 0 R`).join(' ')
  return Buffer.from(`%PDF-1.4
    1 0 obj <</Type/Catalog /Pages 2 0 R>> endobj
    2 0 obj <</Type/Pages /Kids[${kids}] /Count ${pages.length}>> endobj
    3 0 obj <</Type/Font /Subtype/Type1 /BaseFont/Helvetica>> endobj
    ${objects.join('\n')}
    trailer <</Root 1 0 R>>\n%%EOF`)
}

export const benchmarks: Benchmark[] = [
  { name: 'an answer of 100,000 pieces, by words and vectors', unit: 'ms', target: 200, run: search },
  { name: 'the first answer after a start', unit: 'ms', target: 1000, run: async () => first },
  { name: 'memory for these', unit: 'MB', target: 500, run: async () => memory },
  { name: '1,000 documents of ten pages, read and indexed', unit: 's', target: 120, run: index },
  { name: 'longest wait of a window meanwhile', unit: 'ms', target: 50, run: async () => longestStop },
]

import { mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import Database from 'better-sqlite3'
import { describe, expect, it, onTestFinished } from 'vitest'

import { embed } from '@tests/modelServer/vectors'

import { grepText } from '../grepConcept'
import { chunkKnowledgeDocuments, type ChunkSettings, refineChunksByTokenLimit } from './chunking'
import { QUESTIONS, TEXTS } from './fixtures/texts'
import { scanConceptMatches } from './grep'
import { createKnowledgeIndexStoreAtPath } from './KnowledgeIndexStore'
import { hashEmbeddingText } from './materialRows'
import { fuseWithRrf } from './rankFusion'

const SETTINGS: ChunkSettings = {
  chunkSize: 1024,
  chunkOverlap: 200,
  chunkStrategy: 'structured',
  chunkSeparator: String.raw`\n\n`,
}

function openStore(baseId = 'base') {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'knowledge-index-'))
  const file = path.join(folder, 'deep/index.sqlite')
  const store = createKnowledgeIndexStoreAtPath(file, { baseId })
  onTestFinished(() => {
    store.close()
    rmSync(folder, { recursive: true })
  })
  const add = (id: string, texts: string[], relativePath = `${id}.md`) => {
    const chunks = texts.map((text) => ({ text, hash: hashEmbeddingText(text) }))
    const known = store.listExistingEmbeddingHashes(chunks.map(({ hash }) => hash))
    let charStart = 0
    const units = texts.map((text, unitIndex) => {
      const unit = { unitType: 'chunk' as const, unitIndex, charStart, charEnd: charStart + text.length }
      charStart = unit.charEnd + 1
      return unit
    })
    store.rebuildMaterial(id, {
      material: { relativePath },
      content: { text: texts.join('\n') },
      units,
      usesEmbeddings: true,
      embeddings: chunks
        .filter(({ hash }) => !known.has(hash))
        .map(({ text, hash }) => ({ embeddingTextHash: hash, vector: embed(text) })),
    })
  }
  return { store, file, add }
}

describe('the index', () => {
  it('finds the right one of 61 documents in six languages, with and without vectors', () => {
    const { store, add } = openStore()
    // The names of the files don't help.
    for (const [at, [id, text]] of Object.entries(TEXTS).entries()) add(id, [text], `${at}.md`)
    const listMissed = (mode: 'bm25' | 'hybrid') =>
      QUESTIONS.filter(
        ([queryText, document]) =>
          !store
            .search({ mode, queryText, queryEmbedding: embed(queryText), topK: 5 })
            .some(({ materialId }) => materialId === document),
      )
    expect([listMissed('bm25'), listMissed('hybrid')]).toEqual([[], []])
  })

  it('finds Vietnamese words by their tones', () => {
    const { store, add } = openStore()
    add('pregnancy', ['Bạn đang có thai? Bạn nên nghỉ; có thai thì tránh thuốc này.'])
    add('half-life', ['Sau một thời gian, tức là thời gian bán thải, nồng độ thuốc trong máu còn một nửa.'])
    const [best] = store.search({ mode: 'bm25', queryText: 'bán thải', topK: 1 })
    expect(best?.materialId).toBe('half-life')
  })

  it('keeps a text once, as long as somebody needs it', async () => {
    const { store, add } = openStore()
    add('a', ['Shared words', 'Own words'])
    add('b', ['Shared words'])
    expect(store.describeIndexCounts()).toMatchObject({ units: 3, embeddings: 2, unitsMissingEmbedding: 0 })
    await store.deleteMaterials(['a', 'a'])
    expect(store.describeIndexCounts()).toMatchObject({ materials: 1, units: 1, embeddings: 1 })
    const found = store.search({
      mode: 'hybrid',
      queryText: 'words',
      queryEmbedding: embed('words'),
      topK: 9,
    })
    expect(found.map(({ materialId }) => materialId)).toEqual(['b'])
    await store.deleteMaterials(['b'])
    expect(store.describeIndexCounts()).toMatchObject({ units: 0, embeddings: 0 })
  })

  it('says how much of a question the best match holds, whatever else there is', () => {
    const { store, add } = openStore()
    const measure = (queryText: string) => store.search({ mode: 'bm25', queryText, topK: 1 })[0]!.similarity
    add('a', ['The boiler is in the cellar', 'The cat is in the garden'])
    expect(measure('the boiler')).toBe(1)
    expect(measure('Is the boiler loud?')).toBeGreaterThan(2 * measure('Is the router loud?')!)
    expect(measure('the')).toBe(1)
  })

  it('finds Arabic and Hebrew with and without vowel signs and hamzas', () => {
    const { store, add } = openStore()
    add('a', ['شكراً، قال المستأجر: شَلوم שָׁלוֹם'])
    for (const queryText of ['شكرا', 'شُكراً', 'المستاجر', 'المستأجر', 'שלום', 'שָׁלוֹם']) {
      expect(store.search({ mode: 'bm25', queryText, topK: 5 }), queryText).toHaveLength(1)
    }
  })

  it('finds Japanese in other widths, and katakana that are typed as hiragana', () => {
    const { store, add } = openStore()
    add('a', ['ﾀｸｼｰ代は２２時以降', 'ノート'])
    const find = (queryText: string) =>
      store.search({ mode: 'bm25', queryText, topK: 5 }).map(({ text }) => text)
    for (const queryText of ['たくしー', 'タクシー', '22時']) {
      expect(find(queryText), queryText).toEqual(['ﾀｸｼｰ代は２２時以降'])
    }
  })

  it('finds Greek and Russian words in all their forms, wherever the accent stands', () => {
    const { store, add } = openStore()
    add('a', ['Οι συνεντεύξεις των ανθρώπων: ещё один отчёт'])
    for (const queryText of ['συνέντευξη', 'ΣΥΝΕΝΤΕΥΞΕΙΣ', 'άνθρωπος', 'еще', 'отчет', 'ещё']) {
      expect(store.search({ mode: 'bm25', queryText, topK: 5 }), queryText).toHaveLength(1)
    }
  })

  it('finds Turkish words in capitals, and without their dots', () => {
    const { store, add } = openStore()
    add('a', ['IŞIK ve İNDİRİM'])
    for (const queryText of ['ışık', 'isik', 'IŞIK', 'indirim', 'İndirim']) {
      expect(store.search({ queryText, mode: 'bm25', topK: 5 }), queryText).toHaveLength(1)
    }
  })

  it('finds Vietnamese words without their accents', () => {
    const { store, add } = openStore()
    add('a', ['Đầm đỏ'])
    for (const queryText of ['dam', 'do', 'đỏ', 'ĐẦM']) {
      expect(store.search({ mode: 'bm25', queryText, topK: 5 }), queryText).toHaveLength(1)
    }
  })

  it('finds what has neither letters nor digits', () => {
    const { store, add } = openStore()
    add('a', ['An arrow -> here', 'None', '100 % sure'])
    const find = (queryText: string) =>
      store.search({ mode: 'bm25', queryText, topK: 5 }).map(({ text }) => text)
    expect([find('->'), find('%'), find(' ')]).toEqual([['An arrow -> here'], ['100 % sure'], []])
    expect(find('" OR NOT (arrow*')).toEqual(['An arrow -> here'])
  })

  it('leaves the index of another base alone, and empties one of another version', () => {
    const { store, file, add } = openStore()
    add('a', ['Words'])
    expect(() => createKnowledgeIndexStoreAtPath(file, { baseId: 'other' })).toThrow(
      "index.sqlite belongs to a different base: expected base_id 'other', found 'base'",
    )
    expect(store.hasAnyMaterial()).toBe(true)
    store.close()
    expect(() => store.hasAnyMaterial()).toThrow('Knowledge index store driver is closed')
    const database = new Database(file)
    database.exec('UPDATE meta SET schema_version = 1')
    database.close()
    const reset = createKnowledgeIndexStoreAtPath(file, { baseId: 'base' })
    expect(reset.describeIndexCounts()).toMatchObject({ materials: 0, units: 0 })
    reset.close()
  })
})

it('joins two lists by the places in them', () => {
  const list = (...ids: number[]) => ids.map((unitId) => ({ unitId, score: 5 }))
  const fused = fuseWithRrf(list(1, 2), list(2, 3), 0.5, 2)
  expect(fused.map(({ unitId }) => unitId)).toEqual([2, 1])
  expect(fused[1]!.score).toBeCloseTo(0.5 / 61)
})

describe('a document is cut', () => {
  const cut = (text: string, settings: Partial<ChunkSettings> = {}) =>
    chunkKnowledgeDocuments({ ...SETTINGS, chunkOverlap: 0, ...settings }, [{ text }]).chunks

  it('into pieces whose places are those in the joined text', () => {
    const { contentText, chunks } = chunkKnowledgeDocuments(SETTINGS, [
      { text: ' x' },
      { text: '' },
      { text: 'y' },
    ])
    expect(contentText).toBe(' x\n\n\n\ny')
    expect(chunks).toEqual([
      { unitIndex: 0, charStart: 1, charEnd: 2, text: 'x' },
      { unitIndex: 1, charStart: 6, charEnd: 7, text: 'y' },
    ])
  })

  it('before headings and at the separator rather than anywhere', () => {
    const section = (title: string) => `## ${title}\n\n${'Some words of it. '.repeat(4)}\n\n`
    const pieces = cut(section('One') + section('Two') + section('Three'), { chunkSize: 24 })
    expect(pieces.map(({ text }) => text.slice(0, 8))).toEqual(['## One\n\n', '## Two\n\n', '## Three'])
    const rows = cut('a new row|b new row|c new row', {
      chunkSize: 3,
      chunkStrategy: 'delimiter',
      chunkSeparator: '|',
    })
    expect(rows.map(({ text }) => text)).toEqual(['a new row|', 'b new row|', 'c new row'])
  })

  it('into pieces that begin with a whole word, also where they overlap', () => {
    const pieces = cut('lighthouses '.repeat(100), { chunkSize: 40, chunkOverlap: 11 })
    expect(pieces.length).toBeGreaterThan(3)
    expect(pieces.every(({ text }) => text.startsWith('lighthouses '))).toBe(true)
    expect(pieces[1]!.charStart).toBeLessThan(pieces[0]!.charEnd)
  })

  it('never in the middle of a character, and whole', async () => {
    const text = '😀🎉𠮷'.repeat(40)
    for (const chunkOverlap of [0, 2]) {
      const pieces = cut(text, { chunkSize: 3, chunkOverlap })
      expect(pieces.every((piece) => piece.text.isWellFormed())).toBe(true)
      expect(pieces.at(-1)!.charEnd).toBe(text.length)
    }
    const refined = await refineChunksByTokenLimit(
      { contentText: text, chunks: cut(text) },
      { maxTokens: 5, overlapTokens: 1, countTokens: ({ length }) => length },
    )
    expect(refined.chunks.every((piece) => piece.text.isWellFormed() && piece.text.length <= 5)).toBe(true)
    expect(refined.chunks.at(-1)!.charEnd).toBe(text.length)
  })
})

describe('a pattern', () => {
  it('is looked for line by line', () => {
    const found = scanConceptMatches('ab\ncab\n', /ab|^$/g, 2)
    expect(found).toMatchObject({
      totalMatches: 3,
      matches: [
        { line: 1, charStart: 0, charEnd: 2 },
        { line: 2, charStart: 4, charEnd: 6 },
      ],
    })
  })

  it('that never ends is given up', async () => {
    const endless = grepText({ text: 'a'.repeat(40), pattern: /^(a+)+b/g, limit: 1 }, 300)
    await expect(endless).rejects.toThrow('takes too long')
  })
})

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { type TestApp, testApp } from '@tests/support/testApp'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, it } from 'vitest'

import { application } from '../../core/application'
import { assistantKnowledgeBaseTable, userProviderTable } from '../../data/db/schema'
import { insertWithOrderKey } from '../../data/db/orderKeys'
import { KnowledgeBaseService } from '../../data/knowledge/KnowledgeBaseService'
import { KnowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import { FileMigrator } from '../../data/migration/files/FileMigrator'
import { AssistantMigrator } from '../../data/migration/providers/AssistantMigrator'
import { KnowledgeVectorSourceReader } from '../../data/migration/sources/KnowledgeVectorSourceReader'
import { testMigration } from '../../data/migration/testMigration'
import { ModelService } from '../../data/model/ModelService'
import { getKnowledgeBaseFilePath, getKnowledgeVectorStoreFilePathSync } from '../files/layout'
import { createKnowledgeIndexStoreAtPath } from '../store/KnowledgeIndexStore'
import { KnowledgeMigrator } from './KnowledgeMigrator'
import { KnowledgeVectorMigrator } from './KnowledgeVectorMigrator'

let app: TestApp<{}>
beforeEach(async () => void (app = await testApp({ services: {} })))
afterEach(() => app.stop())

const at = (...names: string[]) => path.join(app.folder, ...names)

/** As the old program kept the pieces of a base. */
function writePieces(
  baseId: string,
  pieces: [text: string, loader: string, source: string, vector: number[]][],
) {
  mkdirSync(at('old'), { recursive: true })
  const db = new Database(at('old', baseId))
  db.exec('CREATE TABLE vectors (id TEXT, pageContent TEXT, uniqueLoaderId TEXT, source TEXT, vector BLOB)')
  const insert = db.prepare('INSERT INTO vectors VALUES (NULL, ?, ?, ?, ?)')
  for (const [text, loader, source, vector] of pieces) {
    insert.run(text, loader, source, Buffer.from(new Float32Array(vector).buffer))
  }
  db.close()
}

it('finds old documents at once, with no vector paid for again', async () => {
  const files = application.getPath('feature.files.data')
  mkdirSync(files, { recursive: true })
  writeFileSync(path.join(files, 'f.txt'), 'whole text')
  mkdirSync(at('trains/sub'), { recursive: true })
  writeFileSync(at('trains/sub/a.txt'), 'in a folder')
  const file = { id: 'f', name: 'f.txt', ext: '.txt', origin_name: 'Report.txt', size: 10 }
  writePieces('base', [
    ['The sleeper leaves at eight.', 'l-file', '', [1, 0]],
    ['Take a blanket.', 'l-file', '', [0, 1]],
    ['Take a blanket.', 'l-a', at('trains/sub/a.txt'), [0, 1]],
    ['Cut off', 'l-b', at('trains/gone.txt'), [1, 1, 1]],
    ['Trains of the world', 'l-page', 'https://example.com/trains', [1, 1]],
    ['Of nobody', 'l-x', '', [1, 1]],
  ])
  const item = (id: string, type: string, content: unknown, ...uniqueIds: string[]) => ({
    id,
    type,
    content,
    uniqueIds,
  })
  const base = {
    id: 'base',
    name: ' Journeys ',
    model: { id: 'embed', provider: 'mine' },
    threshold: 1.5,
    items: [
      item('1', 'file', file, 'l-file'),
      item('2', 'directory', at('trains'), 'l-a', 'l-b', 'l-lost'),
      item('3', 'url', 'https://example.com/trains', 'l-page'),
      item('4', 'note', 'old text'),
      item('4', 'note', 'twin'),
      item('5', 'video', 'x'),
    ],
  }
  const old = {
    reduxState: {
      knowledge: { bases: [base, 7] },
      assistants: { assistants: [], presets: [{ id: 'old', knowledge_bases: [{ id: 'base' }] }] },
    },
    dexieExport: { files: [file], knowledge_notes: [{ id: '4', content: 'A note\nwith more' }] },
    knowledgeVectorSource: new KnowledgeVectorSourceReader(at('old'), at('copies')),
  }

  const migration = testMigration()
  const { database, db } = migration
  insertWithOrderKey(db, userProviderTable, { providerId: 'mine', name: 'Mine' })
  await migration.run(new AssistantMigrator(), old)
  await migration.run(new FileMigrator(), old)
  const first = await migration.run(new KnowledgeMigrator(), old)
  expect(first.skipped.toSorted()).toEqual(['damaged: ', 'damaged: x', 'duplicate: A note'])
  expect(first.warned).toEqual(['missing_file: gone.txt'])
  const second = await migration.run(new KnowledgeVectorMigrator(), old)
  expect(second.skipped.toSorted()).toEqual(['not_indexed: A note.md', 'not_indexed: trains/gone.txt'])

  const [found] = new KnowledgeBaseService(database).list({ page: 1, limit: 9 }).items
  expect(found).toMatchObject({
    name: 'Journeys',
    embeddingModelId: 'mine::embed',
    dimensions: 2,
    status: 'completed',
  })
  expect(db.select().from(assistantKnowledgeBaseTable).all()).toMatchObject([{ knowledgeBaseId: found!.id }])
  const items = new KnowledgeItemService(database).getItemsByBaseId(found!.id)
  const places = items.map(({ type, status, data }) => `${type} ${status} ${data.relativePath}`)
  expect(places.toSorted()).toEqual([
    'directory failed trains',
    'file completed Report.txt',
    'file completed trains/sub/a.txt',
    'file failed trains/gone.txt',
    'note failed A note.md',
    'url completed trains.md',
  ])
  expect(existsSync(getKnowledgeBaseFilePath(found!.id, 'trains/sub/a.txt'))).toBe(true)

  const index = createKnowledgeIndexStoreAtPath(getKnowledgeVectorStoreFilePathSync(found!.id), {
    baseId: found!.id,
  })
  const texts = index.vectorSearch([0, 1], 2).map(({ text }) => text)
  expect(texts).toEqual(['Take a blanket.', 'Take a blanket.'])
  expect(index.describeIndexCounts()).toEqual({
    materials: 3,
    units: 4,
    embeddings: 3,
    unitsMissingEmbedding: 0,
  })
  index.close()
})

it('costs only the old index when that is damaged', async () => {
  mkdirSync(at('.zentri'))
  writeFileSync(at('.zentri/a.txt'), 'in a folder')
  const pieces = Array.from({ length: 400 }, (_, i) => `Piece ${i}`)
  for (const base of ['whole', 'damaged'])
    writePieces(
      base,
      pieces.map((text) => [text, 'l-a', at('.zentri/a.txt'), [1, 0]]),
    )
  const index = at('old/damaged')
  writeFileSync(index, readFileSync(index).fill(7, 3 * 4096, 5 * 4096))

  const migration = testMigration()
  insertWithOrderKey(migration.db, userProviderTable, { providerId: 'mine', name: 'Mine' })
  const models = new ModelService(migration.database)
  models.create(models.enrichCreateItems([{ providerId: 'mine', modelId: 'm' }]))
  const model = { id: 'm', provider: 'mine' }
  const items = [{ id: '1', type: 'directory', content: at('.zentri'), uniqueIds: ['l-a'] }]
  const bases = ['whole', 'damaged'].map((id) => ({ id, name: id, model, rerankModel: model, items }))
  const old = {
    reduxState: { knowledge: { bases: [...bases, bases[0]] } },
    knowledgeVectorSource: new KnowledgeVectorSourceReader(at('old'), at('copies')),
  }
  const { warned } = await migration.run(new KnowledgeMigrator(), old)
  expect(warned).toEqual([`not_indexed: ${at('.zentri')}`])
  await migration.run(new KnowledgeVectorMigrator(), old)

  const listed = new KnowledgeBaseService(migration.database).list({ page: 1, limit: 9 }).items
  const [whole, damaged] = bases.map(({ id }) => listed.find(({ name }) => name === id)!)
  expect(whole).toMatchObject({ rerankModelId: 'mine::m', embeddingModelId: 'mine::m' })
  expect(damaged).toMatchObject({ rerankModelId: 'mine::m', embeddingModelId: null })
  const found = new KnowledgeItemService(migration.database).getItemsByBaseId(whole!.id)
  expect(found.map(({ data }) => String(data.relativePath)).toSorted()).toEqual(['zentri', 'zentri/a.txt'])
})

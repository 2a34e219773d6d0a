import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, expect, it } from 'vitest'

import { application } from '../../../core/application'
import { fileEntryTable } from '../../db/schema'
import { MiniAppService } from '../../miniApp/MiniAppService'
import { PaintingService } from '../../painting/PaintingService'
import { storeEntityPicture } from '../pictures'
import { type TestMigration, testMigration } from '../testMigration'
import { FileMigrator } from './FileMigrator'
import { MiniAppMigrator } from './MiniAppMigrator'
import { PaintingMigrator } from './PaintingMigrator'

const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

let app: TestApp<{}>
let migration: TestMigration
const folder = () => application.getPath('feature.files.data')
const put = (name: string, text = 'text') => writeFileSync(path.join(folder(), name), text)
beforeEach(async () => {
  app = await testApp({ services: {} })
  migration = testMigration()
  mkdirSync(folder(), { recursive: true })
})
afterEach(() => app.stop())

const file = (id: string, ext: unknown, origin_name: string, more = {}) => {
  const name = `${id}${String(ext)}`
  return { id, ext, name, origin_name, path: `/old/Files/${name}`, size: 4, ...more }
}

it('keeps files under their ids, with the size that they have', async () => {
  put('a.pdf')
  put('b')
  put('c.tar gz', 'longer')
  const elsewhere = path.join(app.folder, 'elsewhere.txt')
  writeFileSync(elsewhere, 'text')
  const { skipped } = await migration.run(new FileMigrator(), {
    dexieExport: {
      files: [
        file('a', '.pdf', 'Report.v2.pdf', { created_at: '2024-05-01T00:00:00Z' }),
        file('b', '', 'C:\\Users\\me\\README', { size: -1 }),
        file('c', '.tar gz', 'odd.tar gz'),
        file('d', '.txt', '..', { path: elsewhere }),
        file('e', '.txt', 'Gone.txt'),
        { id: '../f', name: 'f.txt' },
        null,
      ],
    },
  })
  expect(skipped.toSorted()).toEqual(['damaged: ', 'damaged: f.txt', 'missing_file: Gone.txt'])
  const { id, name, ext, size } = fileEntryTable
  expect(migration.db.select({ id, name, ext, size }).from(fileEntryTable).orderBy(id).all()).toEqual([
    { id: 'a', name: 'Report.v2', ext: 'pdf', size: 4 },
    { id: 'b', name: 'README', ext: null, size: 4 },
    { id: 'c', name: 'odd.tar gz', ext: null, size: 6 },
    { id: 'd', name: 'd', ext: 'txt', size: 4 },
  ])
  // Each lies where today's program looks, and the old ones are still there.
  expect(readdirSync(folder()).toSorted()).toEqual(['a.pdf', 'b', 'c', 'c.tar gz', 'd.txt'])
})

it('hangs paintings up with their pictures, which go with them unless something else shows them', async () => {
  put('out.png')
  const out = file('out', '.png', 'out.png')
  await migration.run(new FileMigrator(), { dexieExport: { files: [out] } })
  const id = '0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0001'
  const { found, skipped } = await migration.run(new PaintingMigrator(), {
    reduxState: {
      paintings: {
        siliconflow_paintings: [
          { id, prompt: 'A fox', model: 'Kolors', files: [out, { id: 'gone' }] },
          { id, prompt: 'Twin', model: 'odd#model' },
          { id: 'x', prompt: ' ', files: [] },
          'no painting',
        ],
        openai_image_edit: [{ prompt: 'Edited', providerId: 'mine', model: 'm', imageFile: out }],
        something_else: [{ prompt: 'no' }],
      },
    },
  })
  expect([found, skipped]).toEqual([4, ['damaged: ']])
  const { items } = new PaintingService(migration.database).list()
  expect(items.map(({ prompt, modelId, files }) => [prompt, modelId, files])).toEqual([
    ['A fox', 'silicon::Kolors', { output: ['out'], input: [] }],
    ['Twin', null, { output: [], input: [] }],
    ['Edited', 'mine::m', { output: [], input: ['out'] }],
  ])
  expect(items[0]!.id).toBe(id)
  expect(migration.db.select().from(fileEntryTable).get()).toMatchObject({
    cleanupPolicy: 'delete_when_unreferenced',
  })
})

it('keeps web apps where the user has put them, with the logos of the own ones', async () => {
  const own = {
    id: 'own',
    name: 'Weather',
    url: 'https://example.com/',
    logo: `data:image/png;base64,${PNG}`,
  }
  const linked = {
    id: 'linked',
    name: 'Trains',
    url: 'https://example.org/',
    logo: 'https://example.org/a.png',
  }
  put(
    'custom-minapps.json',
    JSON.stringify([own, linked, 5, { id: 'evil', name: 'Evil', url: 'javascript:alert(1)' }]),
  )
  const { skipped } = await migration.run(new MiniAppMigrator(), {
    reduxState: {
      apps: {
        pinned: [{ id: 'gemini', url: 'x', logo: 'x' }],
        enabled: [{ id: 'own', type: 'Custom', url: 'https://old.example.com', logo: '' }],
        disabled: [{ id: 'openai', url: 'x', logo: 'x' }],
      },
    },
  })
  expect(skipped).toEqual(['damaged: ', 'damaged: Evil'])
  const apps = new MiniAppService(migration.database).list()
  expect(apps.find(({ appId }) => appId === 'linked')?.logo).toBe(linked.logo)
  expect(apps.map(({ appId, name, url, status }) => [appId, name, url, status])).toEqual([
    ['gemini', 'Gemini', 'https://gemini.google.com/', 'pinned'],
    ['own', 'Weather', 'https://example.com/', 'enabled'],
    ['linked', 'Trains', 'https://example.org/', 'enabled'],
    ['openai', 'ChatGPT', 'https://chatgpt.com/', 'disabled'],
  ])
  expect(migration.db.select().from(fileEntryTable).all()).toMatchObject([{ name: 'logo', ext: 'webp' }])
})

it('keeps the avatar of somebody who has given an app the same picture', async () => {
  const store = { database: migration.database, filesFolder: folder() }
  const picture = `data:image/png;base64,${PNG}`
  for (const cleanupPolicy of ['delete_when_unreferenced', 'manual', 'delete_when_unreferenced'] as const) {
    await storeEntityPicture(picture, store, { name: 'picture', cleanupPolicy })
  }
  expect(migration.db.select().from(fileEntryTable).all()).toMatchObject([{ cleanupPolicy: 'manual' }])
})

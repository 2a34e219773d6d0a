import type { CursorPage } from '@shared/data/api/define'
import type { FileEntry, FileEntrySortKey } from '@shared/data/file'
import type { Topic } from '@shared/data/topic'
import { type TestApi, testApi } from '@tests/support/testApi'
import { sql } from 'drizzle-orm'
import { beforeEach, describe, expect, it } from 'vitest'

import { fileEntryTable } from '../db/schema'
import { fileEntryService } from './FileEntryService'
import { fileRefService } from './FileRefService'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
})

const database = () => api.app.get('DbService').getDb()
const HASH = 'a'.repeat(64)

const addInternal = (id: string, more = {}) =>
  fileEntryService.create({
    origin: 'internal',
    id,
    name: id,
    ext: 'txt',
    size: 1,
    cleanupPolicy: 'delete_when_unreferenced',
    ...more,
  })

describe('the list of files', () => {
  const SORTS: [FileEntrySortKey, (entry: FileEntry) => string | number][] = [
    ['name', ({ name }) => Number(/\d+/.exec(name)![0])],
    ['createdAt', (entry) => entry.createdAt],
    ['updatedAt', (entry) => entry.updatedAt],
    ['size', (entry) => (entry.origin === 'internal' ? entry.size : -1)],
    ['ext', (entry) => entry.ext ?? ''],
  ]

  it('gives each of 5,000 files once, in every order', async () => {
    const rows = Array.from({ length: 5000 }, (_, i) => {
      const isExternal = i % 3 === 0
      return {
        id: String((i * 7919) % 5000),
        origin: isExternal ? ('external' as const) : ('internal' as const),
        name: `Bericht: ${i % 40} %`,
        ext: [null, 'pdf', 'md'][i % 4],
        size: isExternal ? null : i % 50,
        externalPath: isExternal ? `/files/${i}` : null,
        createdAt: i % 60,
        updatedAt: i % 70,
      }
    })
    for (let i = 0; i < rows.length; i += 500) {
      database()
        .insert(fileEntryTable)
        .values(rows.slice(i, i + 500))
        .run()
    }
    const all = fileEntryService.findMany()
    expect(all).toHaveLength(5000)

    for (const [sortBy, keyOf] of SORTS) {
      const ascending = all
        .toSorted((a, b) => compare(keyOf(a), keyOf(b)) || compare(a.id, b.id))
        .map((entry) => entry.id)
      expect(await listAll({ sortBy, sortOrder: 'asc' }), sortBy).toEqual(ascending)
      expect(await listAll({ sortBy, sortOrder: 'desc' }), sortBy).toEqual(ascending.reverse())
    }
  })

  const compare = (a: string | number, b: string | number) => (a < b ? -1 : Number(a > b))

  async function listAll(query: Record<string, unknown>): Promise<string[]> {
    const ids: string[] = []
    let cursor: string | undefined
    do {
      const page: CursorPage<FileEntry> & { total: number } = await api.get('/files/entries', {
        query: { ...query, limit: 700, cursor },
      })
      expect(page.total).toBe(5000)
      ids.push(...page.items.map((entry) => entry.id))
      cursor = page.nextCursor
    } while (cursor && ids.length <= 5000)
    return ids
  }

  it('orders names as people do', async () => {
    const names = [
      'apple',
      'Ärger',
      'file',
      'file (1)',
      'file2',
      'file10',
      'Zebra',
      'ёлка',
      'Яблоко',
      '阿里',
      '北京',
      '张三',
    ]
    names.toReversed().forEach((name, i) => addInternal(String(i), { name }))
    const query = { sortBy: 'name', sortOrder: 'asc' }
    const { items } = await api.get<CursorPage<FileEntry>>('/files/entries', { query })
    expect(items.map(({ name }) => name)).toEqual(names)
  })

  it('leaves the trash, and damaged rows, out', async () => {
    addInternal('a')
    addInternal('b', { ext: null })
    fileEntryService.update('b', { deletedAt: 5 })
    database().insert(fileEntryTable).values({ id: 'c', origin: 'internal', name: 'x/y', size: 1 }).run()
    const external = fileEntryService.create({
      origin: 'external',
      name: 'Plan',
      ext: 'txt',
      cleanupPolicy: 'manual',
      externalPath: '/home/Plan.txt',
    })
    const list = (query: Record<string, unknown>): Promise<CursorPage<FileEntry>> =>
      api.get('/files/entries', { query })
    expect((await list({ sortBy: 'name' })).items.map((entry) => entry.id)).toEqual([external.id, 'a'])
    expect(await list({ inTrash: true })).toEqual({
      items: [expect.objectContaining({ id: 'b', deletedAt: 5 })],
      total: 1,
    })
    expect(await list({ origin: 'external' })).toEqual({ items: [external], total: 1 })
    expect(await api.get('/files/entries/stats')).toEqual({
      activeTotal: 3,
      trashTotal: 1,
      extCounts: [
        { ext: null, count: 1 },
        { ext: 'txt', count: 2 },
      ],
    })
    await expect(api.get('/files/entries/gone')).rejects.toMatchObject({
      code: 'NOT_FOUND',
      details: { resource: 'FileEntry', id: 'gone' },
    })
    addInternal('d', { ext: 'PNG' })
    addInternal('e', { ext: 'strange' })
    const idsOf = async (type: string) => (await list({ type, sortBy: 'name' })).items.map(({ id }) => id)
    expect([await idsOf('image'), await idsOf('other')]).toEqual([['d'], ['e']])
  })
})

it('tells files apart whose names differ only in letter case', () => {
  const add = (externalPath: string) =>
    fileEntryService.create({
      origin: 'external',
      name: 'plan',
      ext: null,
      cleanupPolicy: 'manual',
      externalPath,
    })
  const files = [add('/home/Plan'), add('/home/plan')]
  expect(fileEntryService.findCaseInsensitivePeers('/HOME/plan')).toEqual(files)
  expect(fileEntryService.findByExternalPath('/home/plan')).toEqual(files[1])
  expect(() => add('/home/plan')).toThrow('UNIQUE')
})

describe('the clean-up', () => {
  const offered = () =>
    fileEntryService.findCleanupCandidates({ graceMs: 60_000, limit: 10 }).map((entry) => entry.id)
  const letTimePass = () => database().update(fileEntryTable).set({ createdAt: 0 }).run()

  it('is offered a file when the last message that uses it is gone, but not at once', async () => {
    addInternal('photo')
    expect(offered()).toEqual([])
    const use = async () => {
      const topic: Topic = await api.post('/topics', { body: {} })
      const part = {
        type: 'file',
        mediaType: 'image/png',
        url: 'file:///photo',
        providerMetadata: { zentri: { fileEntryId: 'photo' } },
      }
      await api.post(`/topics/${topic.id}/messages`, {
        body: { parentId: null, role: 'user', data: { parts: [part] }, status: 'success' },
      })
      return topic
    }
    const [first, second] = [await use(), await use()]
    letTimePass()
    await api.delete(`/topics/${first.id}`)
    expect(offered()).toEqual([])
    await api.delete(`/topics/${second.id}`)
    expect(offered()).toEqual(['photo'])
  })

  it('spares what anything refers to, and what the user keeps', () => {
    const client = database().$client
    const tables = client
      .prepare(
        "select name from sqlite_master where type = 'table' and name like '%\\_file\\_ref' escape '\\'",
      )
      .pluck()
      .all() as string[]
    expect(tables).toContain('agent_session_message_file_ref')
    client.pragma('foreign_keys = off')
    for (const table of tables) {
      addInternal(table)
      database()
        .run(sql`insert into ${sql.identifier(table)} (id, file_entry_id, source_id, role, created_at, updated_at)
        values ('r', ${table}, 's', 'x', 0, 0)`)
    }
    client.pragma('foreign_keys = on')
    addInternal('kept', { cleanupPolicy: 'manual' })
    addInternal('free')
    letTimePass()
    expect(offered()).toEqual(['free'])
    expect(fileEntryService.findManualUnreferenced().map((entry) => entry.id)).toEqual(['kept'])
    const counts = fileRefService.countByEntryIds([...tables, 'free'])
    expect([...counts.values()]).toEqual([...tables.map(() => 1), 0])
  })

  it('never gets hold of a file that somebody asked to keep', () => {
    addInternal('a')
    fileEntryService.update('a', { cleanupPolicy: 'manual' })
    expect(() => fileEntryService.update('a', { cleanupPolicy: 'delete_when_unreferenced' })).toThrow(
      "Cannot update FileEntry: cleanupPolicy cannot be demoted from 'manual' to 'delete_when_unreferenced' (a)",
    )
  })
})

describe('new bytes of a file', () => {
  const state = () => {
    const { size, contentHash, updatedAt } = fileEntryService.getById('a') as FileEntry & {
      origin: 'internal'
    }
    return { size, contentHash, updatedAt }
  }
  const begin = () => fileEntryService.beginInternalContentCommit('a', 77)

  it('count once they are written; until then the file is found again after a crash', () => {
    addInternal('a', { contentHash: HASH })
    begin()
    expect(state()).toEqual({ size: 1, contentHash: null, updatedAt: 77 })
    expect(fileEntryService.findInternalMissingContentHash(null, 5).map((entry) => entry.id)).toEqual(['a'])
    expect(fileEntryService.findInternalMissingContentHash('a', 5)).toEqual([])
    const content = { size: 2, contentHash: 'b'.repeat(64) }
    expect(fileEntryService.completeInternalContentCommit('a', content)).toBe(true)
    expect(state()).toEqual({ ...content, updatedAt: 77 })
    expect(fileEntryService.completeInternalContentCommit('a', { size: 3, contentHash: HASH })).toBe(false)
    expect(fileEntryService.countInternalMissingContentHash()).toBe(0)
  })

  it('leave no trace when they could not be written, nor undo what happened meanwhile', () => {
    addInternal('a', { contentHash: HASH })
    const before = state()
    fileEntryService.restoreInternalContentAfterFailedCommit('a', begin())
    expect(state()).toEqual(before)

    const snapshot = begin()
    const { updatedAt } = fileEntryService.update('a', { name: 'renamed' })
    expect(fileEntryService.restoreInternalContentAfterFailedCommit('a', snapshot)).toBe(true)
    expect(state()).toEqual({ ...before, updatedAt })
    expect(fileEntryService.restoreInternalContentAfterFailedCommit('a', snapshot)).toBe(false)
  })
})

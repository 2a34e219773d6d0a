import type { Assistant } from '@shared/data/assistant'
import type { CursorPage } from '@shared/data/api/define'
import type { Group } from '@shared/data/group'
import {
  CreateKnowledgeBaseSchema,
  getKnowledgeItemConflictKey,
  getKnowledgeItemDisplayTitle,
  type KnowledgeBase,
  type KnowledgeItem,
  type ListedKnowledgeBase,
} from '@shared/data/knowledge'
import { type TestApi, testApi } from '@tests/support/testApi'
import { beforeEach, describe, expect, it } from 'vitest'

import { agentService } from '../agent/AgentService'
import { knowledgeItemTable } from '../db/schema'
import { knowledgeBaseService } from './KnowledgeBaseService'
import { knowledgeItemService } from './KnowledgeItemService'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
})

const database = () => api.app.get('DbService').getDb()
const fieldErrors = (errors: Record<string, string>) => ({
  code: 'VALIDATION_ERROR',
  details: {
    fieldErrors: Object.fromEntries(Object.entries(errors).map(([field, text]) => [field, [text]])),
  },
})

async function addModels(...modelIds: string[]) {
  await api.post('/providers', { body: { providerId: 'p', name: 'P' } })
  await api.post('/models', { body: modelIds.map((modelId) => ({ providerId: 'p', modelId })) })
}

describe('a knowledge base', () => {
  const patch = (id: string, body: object): Promise<KnowledgeBase> =>
    api.patch(`/knowledge-bases/${id}`, { body })

  it('needs no more than a name', () => {
    expect(knowledgeBaseService.create({ name: ' Notes ', embeddingModelId: '  ', dimensions: 3 })).toEqual({
      id: expect.any(String),
      name: 'Notes',
      groupId: null,
      dimensions: null,
      embeddingModelId: null,
      status: 'completed',
      error: null,
      rerankModelId: null,
      fileProcessorId: null,
      chunkSize: 1024,
      chunkOverlap: 200,
      chunkStrategy: 'structured',
      chunkSeparator: '\\n\\n',
      createdAt: expect.any(String),
      updatedAt: expect.any(String),
    })
  })

  it.each([
    [
      { chunkSize: 100, chunkOverlap: 100 },
      { chunkOverlap: 'Chunk overlap must be smaller than chunk size' },
    ],
    [{ chunkOverlap: 1024 }, { chunkOverlap: 'Chunk overlap must be smaller than chunk size' }],
    [
      { chunkStrategy: 'delimiter', chunkSeparator: '' },
      { chunkSeparator: 'Separator is required when chunk strategy is delimiter' },
    ],
    [
      { embeddingModelId: 'p::e' },
      { dimensions: 'Embedding model and dimensions must be provided together' },
    ],
    [{ groupId: 'gone' }, { groupId: 'Knowledge base group not found: gone' }],
    [
      { embeddingModelId: 'p::gone', dimensions: 3 },
      { _root: 'A model of the knowledge base does not exist any more' },
    ],
  ])('refuses %j', async (body, errors) => {
    const base = knowledgeBaseService.create({ name: 'Notes' })
    await expect(patch(base.id, body)).rejects.toMatchObject(fieldErrors(errors as never))
    expect(knowledgeBaseService.getById(base.id)).toEqual(base)
  })

  it('is made with an overlap only where the size is known', () => {
    const { error } = CreateKnowledgeBaseSchema.safeParse({ name: 'Notes', chunkOverlap: 5, dimensions: 3 })
    expect(error?.issues.map((issue) => issue.message)).toEqual([
      'Embedding model and dimensions must be provided together',
      'Chunk size is required when chunk overlap is provided',
    ])
  })

  it('lies in a group of its kind, and outlives it', async () => {
    const group = (entityType: string): Promise<Group> =>
      api.post('/groups', { body: { entityType, name: 'Work' } })
    const [own, other] = [await group('knowledge'), await group('assistant')]
    const { id } = knowledgeBaseService.create({ name: 'Notes', groupId: own.id })
    await expect(patch(id, { groupId: other.id })).rejects.toMatchObject(
      fieldErrors({ groupId: `Knowledge base group must have entityType 'knowledge': ${other.id}` }),
    )
    await api.delete(`/groups/${own.id}`)
    expect(knowledgeBaseService.getById(id).groupId).toBeNull()
  })

  it('keeps its embedding model while it holds anything', async () => {
    await addModels('small', 'large')
    const small = { embeddingModelId: 'p::small', dimensions: 2 }
    const large = { embeddingModelId: 'p::large', dimensions: 3 }
    const { id } = knowledgeBaseService.create({ name: 'Notes' })
    expect(await patch(id, small)).toMatchObject(small)
    expect(await patch(id, { embeddingModelId: null })).toMatchObject({ dimensions: null })

    knowledgeItemService.createActive(id, { type: 'note', data: { source: '', content: 'a' } })
    const refusal = { code: 'INVALID_OPERATION', details: { operation: 'change the embedding model' } }
    await expect(patch(id, small)).rejects.toMatchObject(refusal)
    const fill = (values: object) =>
      knowledgeBaseService.update(id, values, { allowEmbeddingModelBackfill: true })
    expect(fill(small)).toMatchObject(small)
    expect(() => fill(large)).toThrow('would have to be indexed again')
    expect(await patch(id, { ...small, name: 'Renamed' })).toMatchObject({ name: 'Renamed' })
  })

  it('takes up no model whose files are being deleted', async () => {
    await addModels('local')
    const values = { name: 'Notes', embeddingModelId: 'p::local', dimensions: 2 }
    const acquire = () => knowledgeBaseService.acquireEmbeddingModelRemovalGuard('p::local')
    const release = acquire()!
    expect(acquire()).toBeUndefined()
    expect(() => knowledgeBaseService.create(values)).toThrow(
      "EmbeddingModel 'p::local' is locked by another operation: model weight removal",
    )
    release()
    const again = acquire()!
    release()
    expect(acquire()).toBeUndefined()
    again()
    knowledgeBaseService.create(values)
    expect(acquire()).toBeUndefined()
  })

  it('is listed with what it holds, and found by its name', async () => {
    const [a, b] = ['Größe', 'Other'].map((name) => knowledgeBaseService.create({ name }))
    const directory = knowledgeItemService.createActive(a!.id, { type: 'directory', data: { source: '/d' } })
    for (const content of ['x', 'y']) {
      const note = { type: 'note' as const, data: { source: '', content }, groupId: directory.id }
      const { id } = knowledgeItemService.createActive(a!.id, note)
      if (content === 'y') knowledgeItemService.updateStatus(id, 'deleting')
    }
    const list = (
      query: Record<string, unknown>,
    ): Promise<{ items: ListedKnowledgeBase[]; total: number; page: number }> =>
      api.get('/knowledge-bases', { query })
    expect(await list({ sortBy: 'name', sortOrder: 'asc', limit: 1 })).toEqual({
      items: [{ ...a, itemCount: 2 }],
      total: 2,
      page: 1,
    })
    expect((await list({ sortBy: 'name', sortOrder: 'asc', limit: 1, page: 2 })).items).toEqual([
      { ...b, itemCount: 0 },
    ])
    expect(await list({ search: 'GRÖßER' })).toMatchObject({ items: [], total: 0 })
    expect(await list({ search: 'GROSSE' })).toMatchObject({ items: [{ id: a!.id }], total: 1 })
    expect(await list({ updatedAtFrom: '2999-01-01T00:00:00Z' })).toMatchObject({ total: 0 })
    expect(
      await api.get('/search/entities', { query: { q: 'grö', types: ['knowledge-base'] } }),
    ).toMatchObject({
      groups: [{ items: [{ type: 'knowledge-base', title: 'Größe', target: { knowledgeBaseId: a!.id } }] }],
    })
  })

  it('takes its items along and leaves its assistants and agents', async () => {
    const { id } = knowledgeBaseService.create({ name: 'Notes' })
    const item = knowledgeItemService.createActive(id, { type: 'directory', data: { source: '/d' } })
    const assistant: Assistant = await api.post('/assistants', {
      body: { name: 'A', knowledgeBaseIds: [id] },
    })
    const agent = agentService.createAgentWithId('agent', { type: 'claude-code', knowledgeBaseIds: [id] })
    const updated: unknown[] = []
    agentService.onAgentUpdated(({ agentId, updates }) => updated.push([agentId, updates]))
    knowledgeBaseService.delete(id)
    await expect(api.get(`/knowledge-items/${item.id}`)).rejects.toMatchObject({ code: 'NOT_FOUND' })
    expect(await api.get(`/assistants/${assistant.id}`)).toMatchObject({ knowledgeBaseIds: [] })
    expect(updated).toEqual([[agent.id, { knowledgeBaseIds: [] }]])
    expect(() => knowledgeBaseService.delete(id)).toThrow(`KnowledgeBase '${id}' not found`)
  })
})

describe('the items of a base', () => {
  let baseId: string
  beforeEach(() => {
    baseId = knowledgeBaseService.create({ name: 'Notes' }).id
  })

  const addFolder = (source: string, groupId?: string) => {
    const { id } = knowledgeItemService.createActive(baseId, { type: 'directory', data: { source }, groupId })
    knowledgeItemService.updateStatus(id, 'processing')
    return id
  }
  const addFile = (name: string, groupId?: string) => {
    const data = { source: `/home/${name}`, relativePath: name }
    return knowledgeItemService.createActive(baseId, { type: 'file', data, groupId }).id
  }
  const read = (id: string): Promise<KnowledgeItem> => api.get(`/knowledge-items/${id}`)
  const statuses = async (...ids: string[]) => (await Promise.all(ids.map(read))).map((item) => item.status)
  const set = (id: string, status: KnowledgeItem['status'], error?: string) =>
    knowledgeItemService.updateStatus(id, status, { error })

  it('complete their folders with the last file, up to the top', async () => {
    const top = addFolder('/top')
    const inner = addFolder('/top/inner', top)
    const [a, b] = [addFile('a', inner), addFile('b', inner)]
    set(a, 'completed')
    expect(await statuses(top, inner)).toEqual(['processing', 'processing'])
    set(b, 'completed')
    expect(await statuses(top, inner)).toEqual(['completed', 'completed'])

    const c = addFile('c', inner)
    expect(await statuses(top, inner)).toEqual(['processing', 'processing'])
    set(c, 'failed', 'unreadable')
    expect(await read(top)).toMatchObject({ status: 'failed', error: expect.stringMatching(/./) })
    expect(set(inner, 'completed').status).toBe('failed')

    // The inner folder recovers after the top one has had its turn.
    const d = addFile('d', top)
    set(d, 'completed')
    knowledgeItemService.deleteItemsByIds(baseId, [d, c])
    expect(await statuses(top, inner)).toEqual(['completed', 'completed'])
  })

  it('come page by page: folders first, then the newest', async () => {
    const top = addFolder('/top')
    const rows = Array.from({ length: 120 }, (_, i) => ({
      id: String(i).padStart(3, '0'),
      baseId,
      type: i % 5 ? ('note' as const) : ('directory' as const),
      data: { source: '', content: '' },
      status: i === 7 ? ('deleting' as const) : ('completed' as const),
      groupId: top,
      createdAt: i % 3,
    }))
    database().insert(knowledgeItemTable).values(rows).run()
    const list = (query: Record<string, unknown>): Promise<CursorPage<KnowledgeItem> & { total: number }> =>
      api.get(`/knowledge-bases/${baseId}/items`, { query })
    const seen: string[] = []
    let cursor: string | undefined
    do {
      const page = await list({ groupId: top, cursor })
      expect(page.total).toBe(119)
      seen.push(...page.items.map((item) => item.id))
      cursor = page.nextCursor
    } while (cursor && seen.length < 200)
    const expected = rows
      .filter((row) => row.status !== 'deleting')
      .toSorted(
        (a, b) =>
          Number(a.type === 'note') - Number(b.type === 'note') ||
          b.createdAt - a.createdAt ||
          Number(a.id) - Number(b.id),
      )
    expect(seen).toEqual(expected.map((row) => row.id))

    expect((await list({ groupId: null })).items).toMatchObject([{ id: top }])
    expect(await list({ type: 'directory', limit: 1 })).toMatchObject({ total: 25 })
    const first = await list({ limit: 3 })
    for (const damaged of ['nonsense', cursorOf({ directoryRank: 2, createdAt: 1, id: 'a' })]) {
      expect(await list({ limit: 3, cursor: damaged })).toEqual(first)
    }
    await expect(api.get('/knowledge-bases/gone/items')).rejects.toMatchObject({
      details: { resource: 'KnowledgeBase' },
    })
  })

  const cursorOf = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')

  it('never come back from being deleted', () => {
    const top = addFolder('/top')
    const [a, b] = [addFile('a', top), addFile('b', top)]
    set(a, 'deleting')
    expect(set(a, 'completed').status).toBe('deleting')
    expect(knowledgeItemService.setSubtreeStatus(baseId, [top], 'failed', { error: 'x' })).toEqual(
      expect.not.arrayContaining([a]),
    )
    expect(new Set(knowledgeItemService.setSubtreeStatus(baseId, [top], 'processing'))).toEqual(
      new Set([top, b]),
    )
    expect(knowledgeItemService.getDeletingRootGroups()).toEqual([{ baseId, rootItemIds: [a] }])
    knowledgeItemService.setSubtreeStatus(baseId, [top], 'deleting')
    expect(knowledgeItemService.getDeletingRootGroups()).toEqual([{ baseId, rootItemIds: [top] }])
  })

  it('are picked by their outermost, and read as trees', () => {
    const top = addFolder('/top')
    const inner = addFolder('/top/inner', top)
    const [a, b] = [addFile('a', inner), addFile('b')]
    const pick = (...ids: string[]) => knowledgeItemService.getOutermostSelectedItemIds(baseId, ids)
    expect(pick(a, b, top, a, inner)).toEqual([b, top])
    const below = (options?: object) =>
      knowledgeItemService.getSubtreeItems(baseId, [top, top], options).map((item) => item.id)
    expect(new Set(below())).toEqual(new Set([inner, a]))
    expect(below({ leafOnly: true, includeRoots: true })).toEqual([a])
    expect(() => pick('gone')).toThrow("KnowledgeItem 'gone' not found")
    baseId = knowledgeBaseService.create({ name: 'Other' }).id
    expect(() => pick(a)).toThrow(`Knowledge item '${a}' does not belong to base '${baseId}'`)
  })

  it('fail when the program ends in the middle of them', async () => {
    const [a, b] = [addFile('a'), addFile('b')]
    set(a, 'completed')
    expect(knowledgeItemService.failInterruptedItems(' interrupted ')).toBe(1)
    expect(await statuses(a)).toEqual(['completed'])
    expect(await read(b)).toMatchObject({ status: 'failed', error: 'interrupted' })
  })

  it('go on after a start where their jobs still wait, with the folders above them', async () => {
    const top = addFolder('/top')
    const inner = addFolder('/top/inner', top)
    const [begun, waiting] = [addFile('a', inner), addFile('b', inner)]
    for (const folder of [inner, top]) set(folder, 'processing')
    knowledgeItemService.failInterruptedItems('interrupted', [waiting])
    expect(await statuses(top, inner, begun, waiting)).toEqual([
      'processing',
      'processing',
      'failed',
      'processing',
    ])
  })

  it('follow what they were made of to another place', async () => {
    const sources = ['C:\\Notes', 'C:\\Notes\\ä\\a.md', 'C:\\Notes.md', 'D:\\C:\\Notes']
    const ids = sources.map((source) => addFolder(source))
    knowledgeItemService.followMovedSources('C:/Notes', 'C:/Mine')
    const moved = ids.map((id) => knowledgeItemService.getById(id).data.source)
    expect(moved).toEqual(['C:/Mine', 'C:/Mine\\ä\\a.md', ...sources.slice(2)])
  })

  it('are refused where they cannot be', () => {
    const file = addFile('a')
    const leaving = addFolder('/leaving')
    set(leaving, 'deleting')
    const refused = (field: string, text: string) => expect.objectContaining(fieldErrors({ [field]: text }))
    expect(() => addFile('b', ' ')).toThrow(
      refused('groupId', 'Knowledge item group owner id is required when groupId is provided'),
    )
    expect(() => addFile('b', 'gone')).toThrow(
      refused('groupId', `Knowledge item group owner not found in base '${baseId}': gone`),
    )
    expect(() => addFile('b', file)).toThrow(
      refused('groupId', `Knowledge item group owner must be a directory: ${file}`),
    )
    expect(() => addFile('b', leaving)).toThrow(
      refused('groupId', `Knowledge item group owner is being deleted: ${leaving}`),
    )
    expect(() => set(file, 'failed', ' ')).toThrow(
      refused('error', 'Failed knowledge items must include a non-empty error'),
    )
    expect(() => knowledgeItemService.updateSnapshotRelativePath(file, 'note', 'a.md')).toThrow(
      refused('type', `Knowledge item ${file} must be of type note to store its note snapshot relative path`),
    )
    baseId = 'gone'
    expect(() => addFile('b')).toThrow("KnowledgeBase 'gone' not found")
  })

  it('keep their other data when a path is added', async () => {
    const id = addFile('a.pdf')
    knowledgeItemService.updateIndexedRelativePath(id, 'a.pdf.md')
    const data = { source: '/home/a.pdf', relativePath: 'a.pdf', indexedRelativePath: 'a.pdf.md' }
    expect((await read(id)).data).toEqual(data)
  })
})

it.each([
  [{ type: 'file', data: { source: 'C:\\docs\\Plan.pdf', relativePath: '' } }, 'Plan.pdf', 'Plan.pdf'],
  [{ type: 'directory', data: { source: '/home/docs/' } }, 'docs', 'docs'],
  [{ type: 'note', data: { source: '', content: '\n Title \r\ntext' } }, 'Title', 'Title'],
  [{ type: 'note', data: { source: '', content: 'Title', relativePath: 'title_1.MD' } }, 'title_1', 'Title'],
  [
    { type: 'note', data: { source: 'C:\\Notes\\New.md', content: 'Old', relativePath: 'Old.md' } },
    'New',
    'Old',
  ],
  [{ type: 'url', data: { source: 's', url: ' http://a ' } }, ' http://a ', 'http://a'],
] as const)('%j has the title "%s" and the key "%s"', (item, title, key) => {
  expect(getKnowledgeItemDisplayTitle(item)).toBe(title)
  expect(getKnowledgeItemConflictKey(item)).toBe(key)
})

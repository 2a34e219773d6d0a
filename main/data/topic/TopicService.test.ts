import type { Assistant } from '@shared/data/assistant'
import type { CursorPage } from '@shared/data/api/define'
import type { Topic } from '@shared/data/topic'
import { type TestApi, testApi } from '@tests/support/testApi'
import { beforeEach, describe, expect, it } from 'vitest'

import { topicService } from './TopicService'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
})

const createTopic = (name = '', assistantId?: string): Promise<Topic> =>
  api.post('/topics', { body: { name, assistantId } })

async function listAll(query: { limit: number; q?: string }): Promise<string[]> {
  const names: string[] = []
  let cursor: string | undefined
  do {
    const page: CursorPage<Topic> = await api.get('/topics', { query: { ...query, cursor } })
    names.push(...page.items.map((topic) => topic.name))
    cursor = page.nextCursor
  } while (cursor)
  return names
}

describe('the list of topics', () => {
  it('gives each of 120 topics once, pinned ones first, whatever the size of a page', async () => {
    const topics: Topic[] = []
    for (let i = 0; i < 120; i += 1) topics.unshift(await createTopic(String(i)))
    const pinned = [topics[100]!, topics[0]!, topics[50]!]
    for (const { id } of pinned) await api.post('/pins', { body: { entityType: 'topic', entityId: id } })
    const expected = [...pinned, ...topics.filter((topic) => !pinned.includes(topic))].map(
      (topic) => topic.name,
    )
    for (const limit of [1, 2, 3, 4, 50, 200]) expect(await listAll({ limit })).toEqual(expected)
  })

  it('finds names in any letter case of any alphabet, and signs as they are', async () => {
    for (const name of ['Привет, мир', 'ÉCOLE 100%', 'plain']) await createTopic(name)
    expect(await listAll({ limit: 10, q: 'ПРИВЕТ' })).toEqual(['Привет, мир'])
    expect(await listAll({ limit: 10, q: 'école' })).toEqual(['ÉCOLE 100%'])
    expect(await listAll({ limit: 10, q: '%' })).toEqual(['ÉCOLE 100%'])
  })

  it('moves topics in a batch, or none of them when one move fails', async () => {
    const [c, b, a] = [await createTopic('c'), await createTopic('b'), await createTopic('a')]
    const move = (moves: object[]) => api.patch('/topics/order:batch', { body: { moves } })
    await expect(
      move([
        { id: a.id, anchor: { position: 'last' } },
        { id: b.id, anchor: { after: 'nobody' } },
      ]),
    ).rejects.toMatchObject({ code: 'NOT_FOUND', details: { resource: 'Topic', id: 'nobody' } })
    expect(await listAll({ limit: 10 })).toEqual(['a', 'b', 'c'])
    await move([
      { id: c.id, anchor: { position: 'first' } },
      { id: b.id, anchor: { after: c.id } },
    ])
    expect(await listAll({ limit: 10 })).toEqual(['c', 'b', 'a'])
  })
})

describe('a topic', () => {
  it('counts a new name as chosen by a person unless told otherwise', async () => {
    const { id } = await createTopic()
    const rename = (body: object): Promise<Topic> => api.patch(`/topics/${id}`, { body })
    expect(await rename({ name: 'Mine' })).toMatchObject({ name: 'Mine', isNameManuallyEdited: true })
    expect(await rename({ name: 'Auto', isNameManuallyEdited: false })).toMatchObject({
      isNameManuallyEdited: false,
    })
  })

  it('is copied up to a message, with the files that its messages use', async () => {
    const source = await createTopic('Source')
    const { $client: client } = api.app.get('DbService').getDb()
    client.exec(`insert into file_entry (id, origin, name, size, created_at, updated_at)
      values ('photo', 'internal', 'photo', 1, 0, 0)`)
    const file = {
      type: 'file',
      mediaType: '',
      url: '',
      providerMetadata: { zentri: { fileEntryId: 'photo' } },
    }
    const say = (role: string, status: string): Promise<{ id: string }> =>
      api.post(`/topics/${source.id}/messages`, {
        body: { role, status, data: { parts: [file] }, siblingsGroupId: 7 },
      })
    await say('user', 'success')
    const answer = await say('assistant', 'pending')
    await say('user', 'success')

    const copy: Topic = await api.post(`/topics/${source.id}/duplicate`, { body: { nodeId: answer.id } })
    expect(copy).toMatchObject({ name: 'Source', isNameManuallyEdited: false })
    const { items }: { items: { message: object }[] } = await api.get(`/topics/${copy.id}/messages`)
    expect(items.map((item) => item.message)).toMatchObject([
      { role: 'user', status: 'success', siblingsGroupId: 0 },
      { role: 'assistant', status: 'error', siblingsGroupId: 0, id: copy.activeNodeId },
    ])
    expect(client.prepare('select count(*) from chat_message_file_ref').pluck().get()).toBe(5)

    const { rootId }: { rootId: string } = await api.get(`/topics/${source.id}/tree`)
    await expect(
      api.post(`/topics/${source.id}/duplicate`, { body: { nodeId: rootId } }),
    ).rejects.toMatchObject({ details: { operation: 'copy message path', reason: 'Source path is empty' } })
    expect(await listAll({ limit: 10 })).toEqual(['Source', 'Source'])
  })

  it('is deleted with its messages, pins and tags, and tells those who work for it', async () => {
    const [kept, gone] = [await createTopic('kept'), await createTopic('gone')]
    const tag: { id: string } = await api.post('/tags', { body: { name: 'tag' } })
    await api.put(`/entity-tags/topic/${gone.id}`, { body: { tagIds: [tag.id] } })
    await api.post('/pins', { body: { entityType: 'topic', entityId: gone.id } })
    const told: string[][] = []
    const { dispose } = topicService.onDidDelete((ids) => told.push(ids))
    const query = { ids: [gone.id, gone.id, 'nobody'] }
    expect(await api.delete('/topics', { query })).toEqual({ deletedIds: [gone.id] })
    dispose()
    expect(told).toEqual([[gone.id]])
    expect(await api.get('/pins', { query: { entityType: 'topic' } })).toEqual([])
    expect(await api.get(`/entity-tags/topic/${gone.id}`)).toEqual([])
    expect(await api.get('/topics/latest')).toMatchObject({ topic: { id: kept.id } })
    await expect(api.get(`/topics/${gone.id}`)).rejects.toMatchObject({ code: 'NOT_FOUND' })
  })

  it('keeps one trace id for life', async () => {
    const { id } = await createTopic()
    const traceId = topicService.ensureTraceId(id)
    expect(traceId).toMatch(/^[0-9a-f]{32}$/)
    expect(topicService.ensureTraceId(id)).toBe(traceId)
  })
})

describe('a temporary topic', () => {
  const lease = (assistantId?: string): Promise<Topic> =>
    api.post('/temporary/topics', { body: { assistantId } })

  it('takes messages but stands in no list until it is persisted', async () => {
    await createTopic('old')
    const { id } = await lease()
    await api.post(`/topics/${id}/messages`, { body: { role: 'user', data: { parts: [] } } })
    await createTopic('newer')
    expect(await listAll({ limit: 10 })).toEqual(['newer', 'old'])
    expect(topicService.search({ q: '', limit: 10 })).toHaveLength(2)

    await api.post(`/temporary/topics/${id}/persist`, { body: {} })
    await api.patch(`/topics/${id}`, { body: { name: 'hello', isNameManuallyEdited: false } })
    expect(await listAll({ limit: 10 })).toEqual(['hello', 'newer', 'old'])
    await api.post(`/temporary/topics/${id}/persist`)
    await expect(api.delete(`/temporary/topics/${id}`)).rejects.toMatchObject({ code: 'INVALID_OPERATION' })
  })

  it('goes when its view lets go of it, or with the next start', async () => {
    const [released, forgotten] = [await lease(), await lease()]
    await api.delete(`/temporary/topics/${released.id}`)
    await expect(api.delete(`/temporary/topics/${released.id}`)).rejects.toMatchObject({ code: 'NOT_FOUND' })
    expect(await api.get(`/topics/${forgotten.id}`)).toMatchObject({ id: forgotten.id })
    await api.app.restart()
    await expect(api.get(`/topics/${forgotten.id}`)).rejects.toMatchObject({ code: 'NOT_FOUND' })
  })

  it('survives when all topics of its assistant are deleted', async () => {
    const assistant: Assistant = await api.post('/assistants', { body: { name: 'Ada' } })
    await createTopic('one', assistant.id)
    const { id } = await lease(assistant.id)
    expect(await api.delete(`/assistants/${assistant.id}/topics`)).toMatchObject({ deletedCount: 1 })
    expect(await api.get(`/topics/${id}`)).toMatchObject({ id })
    await expect(lease('nobody')).rejects.toMatchObject({
      code: 'NOT_FOUND',
      details: { resource: 'Assistant' },
    })
  })
})

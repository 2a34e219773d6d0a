import { type Assistant, AssistantSchema, DEFAULT_ASSISTANT_SETTINGS } from '@shared/data/assistant'
import { type TestApi, testApi } from '@tests/support/testApi'
import { beforeEach, expect, it } from 'vitest'

import { writePreference } from '../db/preferences'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
  api.app.get('DbService').getDb().$client.exec(`
    insert into user_provider (provider_id, name, order_key, created_at, updated_at) values ('p', 'P', 'a0', 0, 0);
    insert into user_model (id, provider_id, model_id, name, capabilities, supports_streaming, order_key, created_at, updated_at)
      values ('p::m', 'p', 'm', 'Model M', '[]', 1, 'a0', 0, 0);
    insert into mcp_server (id, name, created_at, updated_at) values ('s1', 'one', 0, 0), ('s2', 'two', 0, 0);
  `)
})

const create = (body: object): Promise<Assistant> => api.post('/assistants', { body })
const update = (id: string, body: object): Promise<Assistant> => api.patch(`/assistants/${id}`, { body })
const list = async (query = {}) => {
  const { items }: { items: Assistant[] } = await api.get('/assistants', { query })
  return items.map((assistant) => assistant.name)
}

it('is created from a name alone, with the default model when that still exists', async () => {
  const db = api.app.get('DbService').getDb()
  writePreference(db, 'chat.default_model_id', 'p::m')
  const assistant = await create({ name: 'Ada' })
  expect(AssistantSchema.parse(assistant)).toMatchObject({
    emoji: '🌟',
    prompt: '',
    settings: DEFAULT_ASSISTANT_SETTINGS,
    modelId: 'p::m',
    modelName: 'Model M',
  })
  expect((await create({ name: 'Bob', modelId: null })).modelId).toBeNull()
  writePreference(db, 'chat.default_model_id', 'p::gone')
  expect((await create({ name: 'Cy' })).modelId).toBeNull()
})

it.each([
  [{ name: ' ' }, 'name', 'Name is required'],
  [{ name: 'A', modelId: 'p::x' }, 'modelId', "Model 'p::x' is not registered in user_model"],
  [{ name: 'A', groupId: 'nowhere' }, 'groupId', 'Assistant group not found: nowhere'],
])('refuses %o', async (body, field, message) => {
  await expect(create(body)).rejects.toMatchObject({
    code: 'VALIDATION_ERROR',
    details: { fieldErrors: { [field]: [message] } },
  })
  expect(await list()).toEqual([])
})

it('changes only what an update names', async () => {
  const { id, updatedAt } = await create({ name: 'Ada', modelId: 'p::m', mcpServerIds: ['s2', 's1'] })
  expect(await update(id, {})).toMatchObject({ updatedAt, mcpServerIds: ['s2', 's1'] })
  expect((await update(id, { settings: { temperature: 0.5 } })).settings).toEqual({
    ...DEFAULT_ASSISTANT_SETTINGS,
    temperature: 0.5,
  })
  expect(await update(id, { mcpServerIds: ['s1'], modelId: null })).toMatchObject({
    name: 'Ada',
    mcpServerIds: ['s1'],
    modelId: null,
    modelName: null,
  })
  await expect(update(id, { name: 'Eve', mcpServerIds: ['gone'] })).rejects.toMatchObject({ status: 422 })
  expect(await list()).toEqual(['Ada'])
})

it('lists pinned assistants first, and finds them by name or description', async () => {
  for (const name of ['Cy', 'Ada', 'Bob']) await create({ name, description: `helps ${name} 100%` })
  const { items }: { items: Assistant[] } = await api.get('/assistants')
  await api.post('/pins', { body: { entityType: 'assistant', entityId: items[2]!.id } })
  expect(await list()).toEqual(['Bob', 'Cy', 'Ada'])
  expect(await list({ sortBy: 'name' })).toEqual(['Bob', 'Ada', 'Cy'])
  expect(await list({ sortBy: 'name', limit: 1, page: 2 })).toEqual(['Ada'])
  expect(await list({ search: 'HELPS ada' })).toEqual(['Ada'])
  expect(await list({ search: '_' })).toEqual([])
})

it('files an import under the group of its name', async () => {
  const importOne = (name: string): Promise<Assistant> =>
    api.post('/assistants/import', { body: { name, groupName: 'Friends' } })
  const [first, second] = [await importOne('Ada'), await importOne('Bob')]
  expect(first.groupId).toBe(second.groupId)
  expect(await api.get('/groups', { query: { entityType: 'assistant' } })).toMatchObject([
    { name: 'Friends' },
  ])
  await api.delete(`/groups/${first.groupId}`)
  expect(await api.get(`/assistants/${first.id}`)).toMatchObject({ groupId: null })
})

it('leaves its topics behind unless they are to go too', async () => {
  const [ada, bob] = [await create({ name: 'Ada' }), await create({ name: 'Bob' })]
  const topicOf = (assistantId: string): Promise<{ id: string }> =>
    api.post('/topics', { body: { assistantId } })
  const [kept, gone] = [await topicOf(ada.id), await topicOf(bob.id)]
  await api.post('/pins', { body: { entityType: 'assistant', entityId: ada.id } })

  expect(await api.delete(`/assistants/${ada.id}`)).toEqual({ deleted: true })
  expect(await api.delete(`/assistants/${bob.id}`, { query: { deleteTopics: true } })).toEqual({
    deleted: true,
    deletedTopicIds: [gone.id],
  })
  expect(await api.get(`/topics/${kept.id}`)).toMatchObject({ assistantId: ada.id })
  expect(await api.get('/pins', { query: { entityType: 'assistant' } })).toEqual([])
  await expect(api.delete(`/assistants/${ada.id}`)).rejects.toMatchObject({ code: 'NOT_FOUND' })
  await expect(api.patch(`/topics/${kept.id}`, { body: { assistantId: bob.id } })).rejects.toMatchObject({
    code: 'NOT_FOUND',
  })
})

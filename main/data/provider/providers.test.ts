import { join } from 'node:path'
import { describe, expect, it } from 'vitest'

import type { ApiKeyEntry, AuthConfig, Provider } from '@shared/data/provider'
import { readProfile } from '@tests/support/readProfile'
import { type TestApi, testApi } from '@tests/support/testApi'
import { testApp } from '@tests/support/testApp'

import { loggerService } from '../../core/logger'
import { CacheService } from '../CacheService'
import { DbService } from '../db/DbService'
import { writePreference } from '../db/preferences'
import { knowledgeBaseTable, userProviderTable } from '../db/schema'
import { providerService } from './ProviderService'

const databaseOf = (api: TestApi) => api.app.get('DbService').getDb()

const create = (api: TestApi, providerId: string, more = {}) =>
  api.post<Provider>('/providers', { body: { providerId, name: providerId, ...more } })

const keys = (...texts: string[]) => texts.map((key, i) => ({ id: `key-${i + 1}`, key, isEnabled: true }))

const list = async (api: TestApi) => (await api.get<Provider[]>('/providers')).map((provider) => provider.id)

describe('the list of providers', () => {
  it('puts a new one last and disabled, and brings it to the top when it is enabled', async () => {
    const api = await testApi()
    await create(api, 'first')
    const created = await create(api, 'second', { apiKeys: keys('SECRET-KEY') })
    expect(created.isEnabled).toBe(false)
    expect(JSON.stringify(await api.get('/providers'))).not.toContain('SECRET-KEY')
    expect(await list(api)).toEqual(['first', 'second'])

    await api.patch('/providers/second', { body: { isEnabled: true } })
    expect(await list(api)).toEqual(['second', 'first'])
    await api.patch('/providers/first', { body: { isEnabled: true } })
    await api.patch('/providers/second', { body: { isEnabled: true } })
    expect(await list(api)).toEqual(['first', 'second'])
    await api.patch('/providers/second/order', { body: { before: 'first' } })
    expect(await list(api)).toEqual(['second', 'first'])
    await expect(api.patch('/providers/gone/order', { body: { position: 'first' } })).rejects.toMatchObject({
      code: 'NOT_FOUND',
      details: { resource: 'Provider', id: 'gone' },
    })
    await expect(api.post('/providers', { body: { providerId: 'first', name: 'x' } })).rejects.toMatchObject({
      code: 'CONFLICT',
      message: "Provider 'first' already exists",
    })
  })

  it('deletes only providers that the user made', async () => {
    const api = await testApi()
    await create(api, 'openai', { presetProviderId: 'openai' })
    await create(api, 'mine', { presetProviderId: 'openai' })
    await expect(api.delete('/providers/openai')).rejects.toMatchObject({ code: 'INVALID_OPERATION' })
    await api.delete('/providers/mine')
    expect(await list(api)).toEqual(['openai'])
  })

  it('keeps its hands off the managed provider', async () => {
    const api = await testApi()
    providerService.batchUpsert([{ providerId: 'zentriai', presetProviderId: 'zentriai', name: 'ZentriAI' }])
    await create(api, 'other')
    const moves = [
      { id: 'other', anchor: { position: 'first' } },
      { id: 'zentriai', anchor: { position: 'last' } },
    ]
    for (const refused of [
      api.patch('/providers/order:batch', { body: { moves } }),
      api.post('/providers/zentriai/api-keys', { body: { key: 'k' } }),
      api.patch('/providers/zentriai', { body: { name: 'Mine' } }),
    ]) {
      await expect(refused).rejects.toMatchObject({ code: 'INVALID_OPERATION' })
    }
    expect(await list(api)).toEqual(['zentriai', 'other'])
    expect(providerService.batchUpsert([{ providerId: 'zentriai', name: 'Renamed' }])).toBeUndefined()
    expect((await api.get<Provider>('/providers/zentriai')).name).toBe('ZentriAI')
  })
})

describe('a provider and its preset', () => {
  const stored = (api: TestApi, id: string) =>
    databaseOf(api)
      .select()
      .from(userProviderTable)
      .all()
      .find((row) => row.providerId === id)!

  it('stores only what differs', async () => {
    const api = await testApi()
    const preset = await create(api, 'deepseek', {
      presetProviderId: 'deepseek',
      defaultChatEndpoint: 'openai-chat-completions',
      endpointConfigs: { 'openai-chat-completions': { baseUrl: 'https://api.deepseek.com' } },
      apiFeatures: { arrayContent: true, verbosity: true },
    })
    expect(stored(api, 'deepseek')).toMatchObject({
      defaultChatEndpoint: null,
      endpointConfigs: null,
      apiFeatures: { verbosity: true },
    })
    expect(preset).toMatchObject({
      defaultChatEndpoint: 'openai-chat-completions',
      endpointConfigs: { 'anthropic-messages': { baseUrl: 'https://api.deepseek.com/anthropic' } },
      websites: { apiKey: expect.stringContaining('deepseek') },
    })

    const changed = await api.patch<Provider>('/providers/deepseek', {
      body: {
        endpointConfigs: {
          'openai-chat-completions': { baseUrl: 'http://proxy' },
          'openai-embeddings': { adapterFamily: 'openai' },
        },
      },
    })
    expect(stored(api, 'deepseek').endpointConfigs).toEqual({
      'openai-chat-completions': { baseUrl: 'http://proxy' },
      'openai-embeddings': {},
    })
    expect(changed.endpointConfigs).toMatchObject({
      'openai-chat-completions': { baseUrl: 'http://proxy', adapterFamily: 'deepseek' },
      'openai-embeddings': { adapterFamily: 'openai-compatible' },
      'anthropic-messages': { movedUrl: 'http://proxy/anthropic' },
    })

    // A page hands back all that it was given.
    const { endpointConfigs } = changed
    await api.patch('/providers/deepseek', { body: { endpointConfigs } })
    expect(stored(api, 'deepseek').endpointConfigs).not.toHaveProperty('anthropic-messages')
  })

  it('moves all endpoints with the first one, also where nobody chats', async () => {
    const api = await testApi()
    const endpointConfigs = { 'openai-embeddings': { baseUrl: 'https://relay' } }
    const moved = await create(api, 'voyageai', { presetProviderId: 'voyageai', endpointConfigs })
    expect(moved.endpointConfigs).toMatchObject({ 'jina-rerank': { movedUrl: 'https://relay' } })
  })

  it('changes settings one by one', async () => {
    const api = await testApi()
    await create(api, 'mine', { providerSettings: { notes: 'a', rateLimit: 2 } })
    const { settings } = await api.patch<Provider>('/providers/mine', {
      body: { providerSettings: { notes: 'b' } },
    })
    expect(settings).toEqual({ notes: 'b', rateLimit: 2 })
  })
})

describe('keys', () => {
  it('take turns, and go on after one is disabled', async () => {
    await using _app = await testApp({ services: { DbService, CacheService } })
    providerService.create({ providerId: 'mine', name: 'Mine', apiKeys: keys('A', 'B', 'C') })
    const next = () => providerService.getRotatedApiKey('mine')
    expect([next(), next(), next(), next(), next()]).toEqual(['A', 'B', 'C', 'A', 'B'])
    providerService.updateApiKey('mine', 'key-2', { isEnabled: false })
    expect([next(), next(), next()]).toEqual(['A', 'C', 'A'])
  })

  it('say how they were chosen, never what they are', async () => {
    const api = await testApi()
    const key = 'sk-0123456789abcdef'
    await create(api, 'mine', { apiKeys: [{ id: '1', key, isEnabled: false }] })
    const none = { value: '', apiKeySelection: { attribution: 'unknown' } }
    expect(providerService.resolveApiKey('mine')).toEqual(none)
    expect(providerService.resolveApiKey('mine', '')).toEqual(none)
    expect(providerService.resolveApiKey('mine', key)).toEqual({
      value: key,
      apiKeySelection: { attribution: 'matched', id: '1', masked: 'sk-0****cdef' },
    })
    expect(() => providerService.resolveApiKey('gone')).toThrow('gone')
  })

  it('are edited one by one or all at once, without doubles', async () => {
    const api = await testApi()
    await create(api, 'mine', { apiKeys: keys('A') })
    const path = '/providers/mine/api-keys'
    const read = async () => (await api.get<{ keys: ApiKeyEntry[] }>(path)).keys
    await api.post(path, { body: { key: 'A' } })
    await api.post(path, { body: { key: 'B', label: 'second' } })
    const [a, b] = await read()
    expect([a, b]).toMatchObject([{ key: 'A' }, { key: 'B', label: 'second' }])

    await expect(api.patch(`${path}/${b!.id}`, { body: { key: ' A ' } })).rejects.toMatchObject({
      code: 'CONFLICT',
    })
    await expect(api.patch(`${path}/${b!.id}`, { body: { key: '  ' } })).rejects.toMatchObject({
      details: { fieldErrors: { key: ['API key cannot be empty'] } },
    })
    await expect(api.delete(`${path}/gone`)).rejects.toMatchObject({ details: { resource: 'API key' } })
    await expect(api.put(path, { body: { keys: [a, { ...b, key: 'A' }] } })).rejects.toMatchObject({
      message: 'API key already exists',
    })
    expect(await read()).toEqual([a, b])
    await api.patch(`${path}/${b!.id}`, { body: { label: '' } })
    expect((await read())[1]).not.toHaveProperty('label')
  })
})

describe('secrets', () => {
  const token = 'access-0123456789'
  const header = 'Bearer 0123456789'

  it('survive a page that hands back what it was given', async () => {
    const api = await testApi()
    const authConfig: AuthConfig = { type: 'oauth', clientId: 'c', accessToken: token, refreshToken: 'r' }
    await create(api, 'mine', {
      authConfig,
      apiKeys: keys('KEY-0123456789-KEY'),
      providerSettings: { extraHeaders: { Authorization: header } },
    })
    const shown = (await api.get<Provider[]>('/providers'))[0]!
    const shownAuth = await api.get<AuthConfig>('/providers/mine/auth-config')
    expect(JSON.stringify([shown, shownAuth])).not.toMatch(/0123456789/)

    await api.patch('/providers/mine', { body: { authConfig: shownAuth, providerSettings: shown.settings } })
    await api.put('/providers/mine/api-keys', { body: { keys: shown.apiKeys } })
    expect(providerService.getAuthConfig('mine')).toEqual(authConfig)
    expect(providerService.getByProviderId('mine').settings.extraHeaders).toEqual({ Authorization: header })
    expect(providerService.getRotatedApiKey('mine')).toBe('KEY-0123456789-KEY')
  })

  it('of a cloud stay when only its region changes, and go with another kind of access', async () => {
    const api = await testApi()
    const keyPair = { accessKeyId: 'id-0123456789', secretAccessKey: 'secret-0123456789' }
    await create(api, 'mine', { authConfig: { type: 'iam-aws', region: 'here', ...keyPair } })
    const change = (authConfig: AuthConfig) => api.patch('/providers/mine', { body: { authConfig } })
    await change({ type: 'iam-aws', region: 'there' })
    expect(providerService.getAuthConfig('mine')).toEqual({ type: 'iam-aws', region: 'there', ...keyPair })
    await change({ type: 'api-key-aws', region: 'there' })
    expect(providerService.getAuthConfig('mine')).toEqual({ type: 'api-key-aws', region: 'there' })
  })

  it('stand in no file of the profile, not even in the log of a failure', async () => {
    const api = await testApi()
    loggerService.open({ folder: join(api.app.folder, 'logs'), level: 'silly', consoleLevel: 'none' })
    const secrets = { apiKeys: keys('KEY-0123456789-KEY'), providerSettings: { extraHeaders: { header } } }
    await create(api, 'mine', secrets)
    await expect(create(api, 'mine', secrets)).rejects.toThrow('already exists')
    await expect(create(api, 'a/b', secrets)).rejects.toThrow('Validation failed')
    // The log writes in its own time.
    await expect.poll(() => readProfile(api.app.folder).includes('already exists')).toBe(true)
    expect(readProfile(api.app.folder)).not.toContain('0123456789')
  })
})

it('does not let a provider go while something works with its models', async () => {
  const api = await testApi()
  await create(api, 'mine')
  const models = ['chat', 'embed'].map((modelId) => ({ providerId: 'mine', modelId }))
  await api.post('/models', { body: models })
  const db = databaseOf(api)
  writePreference(db, 'chat.default_model_id', 'mine::chat')
  const refusal = () => expect(api.delete('/providers/mine')).rejects
  await refusal().toMatchObject({
    code: 'INVALID_OPERATION',
    details: { reason: 'model is in use as the default model' },
  })
  writePreference(db, 'chat.default_model_id', null)
  db.insert(knowledgeBaseTable).values({ name: 'b', embeddingModelId: 'mine::embed', dimensions: 2 }).run()
  await refusal().toMatchObject({ details: { reason: 'model is in use by a knowledge base' } })
  db.delete(knowledgeBaseTable).run()
  await api.delete('/providers/mine')
  expect(await api.get('/models')).toEqual([])
})

import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

import type { EndpointType, Model } from '@shared/data/model'
import { testProviders } from '@tests/modelServer/testProviders'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'

import { loggerService } from '../../../core/logger'
import { providerService } from '../../../data/provider/ProviderService'
import { copilotService } from '../copilotService'
import { vertexAiService } from '../vertex/VertexAiService'
import { listModels } from './index'

let world: Awaited<ReturnType<typeof testProviders>>
beforeAll(async () => {
  world = await testProviders()
})
beforeEach(() => world.server.reset())
afterAll(() => world.stop())

const shape = ({ apiModelId, name, ownedBy, capabilities, endpointTypes }: Model) =>
  [apiModelId, name, ownedBy, capabilities.join(), endpointTypes?.join()]
    .map((value) => value ?? '')
    .join('|')

type Served = Record<string, object>
const openAI = (...ids: string[]) => ({ data: ids.map((id) => ({ id, owned_by: 'them' })) })

// preset, host as typed, what the service answers, models as "id|name|owner|capabilities|endpoints"
const LISTS: [string | undefined, string, Served, string[]][] = [
  [
    undefined,
    'SERVER',
    // An id that can't stand in an address costs only itself.
    { '/v1/models': openAI('one', 'two', 'one', 'odd?id', '') },
    ['one|one|them||', 'two|two|them||'],
  ],
  [
    undefined,
    'SERVER',
    { '/v1/models': { data: [null, { name: 'nobody' }, { id: 7 }, 'text', { id: 'one', name: 7 }] } },
    ['one|one|||'],
  ],
  [undefined, 'SERVER/typed/chat/completions#', { '/typed/models': openAI('one') }, ['one|one|them||']],
  ['openai', 'SERVER', { '/v1/models': openAI('gpt-5', 'davinci-002') }, ['gpt-5|gpt-5|them||']],
  [
    'anthropic',
    'SERVER/v1',
    { '/v1/models': { data: [{ id: 'claude', display_name: 'Claude' }] } },
    ['claude|Claude|anthropic||'],
  ],
  [
    'gemini',
    'SERVER/v1beta',
    {
      '/v1beta/models': {
        models: [
          { name: 'models/gemini-2.5-Pro', displayName: 'Gemini' },
          { name: 'models/gemini-2.5-Pro' },
          { name: 'models/veo-3' },
          { name: 'models/gemini-x', supportedGenerationMethods: ['bidiGenerateContent'] },
        ],
      },
    },
    ['gemini-2.5-Pro|Gemini|||'],
  ],
  [
    'ollama',
    'SERVER/v1',
    { '/api/tags': { models: [{ name: 'qwen3:8b' }] } },
    ['qwen3:8b|qwen3:8b|ollama||'],
  ],
  [
    'ollama',
    'SERVER/api/',
    { '/api/tags': { models: [{ name: 'qwen3:8b' }] } },
    ['qwen3:8b|qwen3:8b|ollama||'],
  ],
  [
    'aihubmix',
    'SERVER/v1',
    { '/api/v1/models': { data: [{ model_id: 'a', model_name: 'A' }, { model_id: 'b' }] } },
    ['a|A|||', 'b|b|||'],
  ],
  [
    'github',
    'SERVER/inference',
    { '/catalog/models': [{ id: 'openai/gpt', name: 'GPT', summary: ' ', publisher: 'OpenAI' }] },
    ['openai/gpt|GPT|OpenAI||'],
  ],
  [
    'ovms',
    'SERVER/v1',
    {
      '/v1/config': {
        ready: { model_version_status: [{ state: 'END' }, { state: 'AVAILABLE' }] },
        loading: { model_version_status: [{ state: 'LOADING' }] },
      },
    },
    ['ready|ready|ovms||'],
  ],
  ['together', 'SERVER', { '/v1/models': [{ id: 'a', display_name: 'A', organization: 'O' }] }, ['a|A|O||']],
  [
    'new-api',
    'SERVER',
    {
      '/v1/models': {
        data: [
          { id: 'a', supported_endpoint_types: [' OpenAI', 'anthropic', 'openai', 'unheard-of'] },
          { id: 'b', supported_endpoint_types: ['jina-rerank'] },
          { id: 'c', supported_endpoint_types: [] },
        ],
      },
    },
    ['a|a|||openai-chat-completions,anthropic-messages', 'b|b||rerank|jina-rerank', 'c|c|||'],
  ],
  [
    'openrouter',
    'SERVER/api/v1',
    {
      '/api/v1/models': {
        data: [
          { id: 'chat', name: 'Chat' },
          { id: 'draws', name: 'Draws' },
        ],
      },
      '/api/v1/embeddings/models': openAI('embeds'),
      '/api/v1/images/models': { data: [{ id: 'draws', name: 'Draws well' }] },
    },
    ['chat|Chat|||', 'draws|Draws well||image-generation|openai-image-generation', 'embeds|embeds|them||'],
  ],
  ['ppio', 'SERVER/v1', { '/v1/models': openAI(' a ', '') }, ['a|a|them|rerank|']],
  [
    'gateway',
    'SERVER/v4/ai',
    { '/v3/ai/config': { models: [{ id: 'a/b', name: 'B', specification: { provider: 'a' } }] } },
    ['a/b|B|a||'],
  ],
  [
    'jina',
    'SERVER',
    { '/v1/models': openAI('jina-ai/jina-v4', 'other') },
    ['jina-v4|jina-v4|them||', 'other|other|them||'],
  ],
]

describe('the models of a service', () => {
  it.each(LISTS)('%s at %s', async (preset, host, served, expected) => {
    const provider = world.createProvider(preset, 'openai-chat-completions', host)
    for (const [path, body] of Object.entries(served)) world.server.serve(path, body)
    const models = await listModels(provider, undefined, { throwOnError: true })
    expect(models.map(shape)).toEqual(expected)
    expect(models[0]?.id).toBe(`${provider.id}::${models[0]?.apiModelId}`)
    for (const { headers } of world.server.requests)
      expect([headers['authorization'], headers['x-api-key'], headers['x-goog-api-key']].join()).toContain(
        'key-1',
      )
  })

  it.each<[preset: string | undefined, path: string, served: object]>([
    [undefined, '/v1/models', { data: [{ id: 'm', max_model_len: 4000, context_length: null }] }],
    ['groq', '/v1/models', { data: [{ id: 'm', context_window: 4000 }] }],
    ['gemini', '/v1beta/models', { models: [{ name: 'models/m', inputTokenLimit: 4000 }] }],
    ['together', '/v1/models', [{ id: 'm', context_length: 4000 }]],
  ])('tell how much they read at %s', async (preset, path, served) => {
    const provider = world.createProvider(preset, 'openai-chat-completions', 'SERVER')
    world.server.serve(path, served)
    expect(await listModels(provider)).toMatchObject([{ apiModelId: 'm', contextWindow: 4000 }])
  })

  it('tell at Copilot over which API they answer', async () => {
    vi.spyOn(copilotService, 'getToken').mockResolvedValue({ token: 'token' })
    const provider = world.createProvider('copilot', 'openai-chat-completions', 'SERVER')
    const limits = { max_context_window_tokens: 4000, max_prompt_tokens: 3000 }
    const data = [
      { id: 'gpt-5.4', supported_endpoints: ['/responses'], capabilities: { limits } },
      { id: 'both', supported_endpoints: ['/v1/messages', '/responses', '/chat/completions'] },
      { id: 'older' },
    ]
    world.server.serve('/models', { data })
    const models = await listModels(provider, undefined, { throwOnError: true })
    expect(models.map(shape)).toEqual([
      'gpt-5.4|gpt-5.4|||openai-responses',
      'both|both|||openai-chat-completions,openai-responses',
      'older|older|||',
    ])
    expect(models[0]).toMatchObject({ contextWindow: 4000, maxInputTokens: 3000 })
  })

  it('come from the publishers of Vertex AI, page by page', async () => {
    vi.spyOn(vertexAiService, 'getAuthHeaders').mockResolvedValue({ authorization: 'Bearer google' })
    const { createProvider, server } = world
    const provider = createProvider(
      'vertexai',
      'google-generate-content',
      'SERVER/v1/projects/p/locations/eu',
      {
        authConfig: {
          type: 'iam-gcp',
          project: 'p',
          location: 'eu',
          credentials: { private_key: 'key', client_email: 'me@example.com' },
        },
      },
    )
    const page = (publisher: string, ...ids: string[]) => ({
      publisherModels: ids.map((id) => ({ name: `publishers/${publisher}/models/${id}` })),
    })
    server.serve('/v1beta1/publishers/google/models', ({ query }) =>
      query['pageToken'] === 'more'
        ? page('google', 'imagen-4')
        : { ...page('google', 'gemini-2.5-pro', 'veo-3'), nextPageToken: 'more' },
    )
    server.serve('/v1beta1/publishers/qwen/models', page('qwen', 'qwen3-coder-maas'))
    for (const publisher of ['meta', 'openai', 'deepseek-ai'])
      server.serve(`/v1beta1/publishers/${publisher}/models`, { error: { message: 'No access' } }, 403)

    expect((await listModels(provider)).map(shape)).toEqual([
      'gemini-2.5-pro|gemini-2.5-pro|google||',
      'imagen-4|imagen-4|google||',
      'qwen/qwen3-coder-maas|qwen3-coder-maas|qwen||',
    ])
    expect(server.requests[0]?.headers['authorization']).toBe('Bearer google')
    await expect(listModels(provider, undefined, { throwOnError: true })).rejects.toThrow('No access')
  })
})

describe('a list that fails', () => {
  const cases: [string, string | undefined, EndpointType, number, object | string, string][] = [
    [
      'a wrong key',
      undefined,
      'openai-chat-completions',
      401,
      { error: { message: 'Wrong key' } },
      'Wrong key',
    ],
    ['words instead of JSON', 'gemini', 'google-generate-content', 200, 'Quota used up', 'Quota used up'],
    ['an empty refusal', 'anthropic', 'anthropic-messages', 500, {}, 'Unknown error'],
  ]
  it.each(cases)(
    'is empty, or an error on request: %s',
    async (_name, preset, endpoint, status, body, message) => {
      const provider = world.createProvider(preset, endpoint, 'SERVER')
      for (const path of ['/v1/models', '/v1beta/models']) world.server.serve(path, body, status)
      expect(await listModels(provider)).toEqual([])
      await expect(listModels(provider, undefined, { throwOnError: true })).rejects.toThrow(message)
    },
  )

  it('never repeats a key', async () => {
    const apiKeys = [{ id: '1', key: 'sk-very-secret', isEnabled: true }]
    const provider = world.createProvider(undefined, 'openai-chat-completions', 'SERVER', { apiKeys })
    world.server.serve('/v1/models', { error: { message: 'Wrong key: sk-very-secret' } }, 401)
    const failure = listModels(provider, undefined, { throwOnError: true })
    await expect(failure).rejects.toMatchObject({ message: 'Wrong key: ***' })

    providerService.replaceApiKeys(provider.id, [{ id: '1', key: 'sk-very\nsecret', isEnabled: true }])
    const unsendable = listModels(provider, undefined, { throwOnError: true })
    await expect(unsendable).rejects.toMatchObject({
      kind: 'provider_key_unsendable',
      message: expect.not.stringContaining('secret'),
    })
  })

  it('keeps the key out of the log also where the others suffice', async () => {
    const { app, createProvider, server } = world
    const apiKeys = [{ id: '1', key: 'like-no-other', isEnabled: true }]
    const provider = createProvider('openrouter', 'openai-chat-completions', 'SERVER/api/v1', { apiKeys })
    server.serve('/api/v1/models', openAI('chat'))
    server.serve('/api/v1/images/models', { error: { message: 'Wrong key: like-no-other' } }, 401)
    server.serve('/api/v1/embeddings/models', openAI())
    loggerService.open({ folder: app.folder, level: 'silly', consoleLevel: 'none' })
    await listModels(provider)
    loggerService.finish()
    const log = globSync(join(app.folder, '*.log')).map((file) => readFileSync(file, 'utf8'))
    expect(log.join('')).toContain('Wrong key: ***')
  })

  it('says so when a provider has no address yet', async () => {
    const provider = world.createProvider('gpustack', 'openai-chat-completions', '')
    const failure = listModels(provider, undefined, { throwOnError: true })
    await expect(failure).rejects.toThrow('has no address yet. Enter its API host')
  })

  it('costs only the further lists of OpenRouter', async () => {
    const { createProvider, server } = world
    const provider = createProvider('openrouter', 'openai-chat-completions', 'SERVER/api/v1')
    server.serve('/api/v1/models', openAI('chat'))
    server.serve('/api/v1/images/models', {}, 500)
    server.serve('/api/v1/embeddings/models', {}, 500)
    expect((await listModels(provider)).map(shape)).toEqual(['chat|chat|them||'])
    await expect(listModels(provider, undefined, { throwOnError: true })).rejects.toThrow('Unknown error')
  })
})

import type { EndpointType } from '@shared/data/model'
import type { CreateProviderDto } from '@shared/data/provider'
import { embedMany, generateText, isStepCount, type JSONValue, rerank, streamText, tool } from 'ai'
import { testProviders } from '@tests/modelServer/testProviders'
import { createLanguageModel, providerToAiSdkConfig } from '@tests/support/languageModel'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { z } from 'zod'

import { resolveEffectiveEndpoint } from './endpoints'
import { extensionRegistry } from './extensions/core'
import { resolveProviderAiSdkConfig, resolveSdkConfig } from './sdkConfig'

let world: Awaited<ReturnType<typeof testProviders>>
beforeAll(async () => {
  world = await testProviders({ anyAddress: true })
})
beforeEach(() => world.server.reset())
afterAll(() => world.stop())

describe('a configured model answers', () => {
  const cases: [string | undefined, EndpointType, string, string, string][] = [
    // preset, endpoint, host as typed, model, address of the request
    [undefined, 'openai-chat-completions', 'SERVER', 'some-model', '/v1/chat/completions'],
    [undefined, 'openai-chat-completions', 'SERVER/deep/v3/', 'some-model', '/deep/v3/chat/completions'],
    [undefined, 'openai-chat-completions', 'SERVER/as/typed#', 'some-model', '/as/typed/chat/completions'],
    [
      undefined,
      'openai-chat-completions',
      'SERVER/as/typed/chat/completions#',
      'm',
      '/as/typed/chat/completions',
    ],
    ['openai', 'openai-chat-completions', 'SERVER', 'gpt-4o', '/v1/chat/completions'],
    ['openai', 'openai-responses', 'SERVER', 'gpt-5', '/v1/responses'],
    ['anthropic', 'anthropic-messages', 'SERVER', 'claude-sonnet-4-5', '/v1/messages'],
    ['anthropic', 'anthropic-messages', 'SERVER/typed/messages#', 'claude-sonnet-4-5', '/typed/messages'],
    ['gemini', 'google-generate-content', 'SERVER', 'gemini-2.5-pro', '/v1beta/models/gemini-2.5-pro:'],
    [
      'gemini',
      'google-generate-content',
      'SERVER/typed/models/gemini-2.5-pro:generateContent#',
      'gemini-2.5-pro',
      '/typed/models/gemini-2.5-pro:',
    ],
    ['ollama', 'ollama-chat', 'SERVER', 'qwen3:8b', '/api/chat'],
    ['ollama', 'ollama-chat', 'SERVER/v1', 'qwen3:8b', '/api/chat'],
    ['perplexity', 'openai-chat-completions', 'SERVER', 'sonar', '/chat/completions'],
    ['deepseek', 'openai-chat-completions', 'SERVER', 'deepseek-chat', '/v1/chat/completions'],
    ['openrouter', 'openai-chat-completions', 'SERVER', 'qwen/qwen3', '/v1/chat/completions'],
    ['grok', 'openai-chat-completions', 'SERVER', 'grok-4', '/v1/chat/completions'],
    ['grok', 'openai-responses', 'SERVER', 'grok-4', '/v1/responses'],
    ['azure-openai', 'openai-chat-completions', 'SERVER', 'gpt-4o', '/openai/v1/chat/completions'],
    ['azure-openai', 'openai-responses', 'SERVER/openai/v1', 'gpt-5', '/openai/v1/responses'],
    ['azure-openai', 'openai-chat-completions', 'SERVER', 'claude-opus-4-5', '/anthropic/v1/messages'],
    ['new-api', 'openai-chat-completions', 'SERVER', 'gpt-4o', '/v1/chat/completions'],
    ['new-api', 'openai-responses', 'SERVER/v1', 'gpt-5', '/v1/responses'],
    ['new-api', 'anthropic-messages', 'SERVER', 'claude-sonnet-4-5', '/v1/messages'],
    ['new-api', 'google-generate-content', 'SERVER/v1', 'gemini-2.5-pro', '/v1beta/models/gemini-2.5-pro:'],
    ['zentriin', 'openai-responses', 'SERVER', 'gpt-5', '/v1/responses'],
    ['zentriin', 'openai-chat-completions', 'SERVER', 'gpt-4o', '/v1/chat/completions'],
    ['zentriin', 'anthropic-messages', 'SERVER', 'anthropic/claude', '/v1/messages'],
    [
      'zentriin',
      'google-generate-content',
      'SERVER',
      'google/gemini-2.5-pro',
      '/v1beta/models/gemini-2.5-pro:',
    ],
    ['dashscope', 'openai-responses', 'SERVER', 'qwen3-max', '/v1/responses'],
    ['doubao', 'openai-responses', 'SERVER', 'seed-1-6', '/v1/responses'],
  ]
  it.each(cases)('%s over %s at %s: %s', async (preset, endpointType, host, modelId, address) => {
    const { server, createProvider, createModel } = world
    const provider = createProvider(preset, endpointType, host)
    const model = await createLanguageModel(
      await providerToAiSdkConfig(
        provider,
        createModel(provider, modelId, { endpointTypes: [endpointType] }),
      ),
    )
    server.next(
      { text: 'Good morning, 世界' },
      { text: 'And a good day', usage: { inputTokens: 7, outputTokens: 5 } },
    )
    expect((await generateText({ model, prompt: 'Hi' })).text).toBe('Good morning, 世界')

    const stream = streamText({ model, prompt: 'Hi again' })
    expect(await stream.text).toBe('And a good day')
    expect(await stream.usage).toMatchObject({ inputTokens: 7, outputTokens: 5 })

    expect(server.requests).toHaveLength(2)
    for (const request of server.requests) {
      expect(request.path.startsWith(address), request.path).toBe(true)
      expect(Object.values(request.headers).some((value) => value.includes('key-1'))).toBe(true)
    }
  })
})

const DIALECTS: [string, EndpointType, string][] = [
  ['openai', 'openai-chat-completions', 'gpt-4o'],
  ['openai', 'openai-responses', 'gpt-5'],
  ['anthropic', 'anthropic-messages', 'claude-sonnet-4-5'],
  ['gemini', 'google-generate-content', 'gemini-2.5-pro'],
  ['ollama', 'ollama-chat', 'qwen3:8b'],
]

describe('every API', () => {
  const create = async ([preset, endpointType, modelId]: (typeof DIALECTS)[number]) => {
    const provider = world.createProvider(preset, endpointType)
    return createLanguageModel(
      await providerToAiSdkConfig(
        provider,
        world.createModel(provider, modelId, { endpointTypes: [endpointType] }),
      ),
    )
  }
  const weather = tool({
    description: 'Tells the weather',
    inputSchema: z.object({ place: z.string() }),
    execute: ({ place }) => ({ place, degrees: 21 }),
  })

  it.each(DIALECTS)('%s, %s: thinks, calls a tool and uses what it gave', async (...dialect) => {
    world.server.next(
      {
        reasoning: 'A tool would help.',
        text: 'Let me look.',
        toolCalls: [{ name: 'weather', input: { place: 'Zürich' } }],
      },
      ({ call }) => `It says ${call?.prompt ? 'something' : 'nothing'}`,
    )
    const result = streamText({
      model: await create(dialect),
      prompt: 'How warm is it?',
      tools: { weather },
      providerOptions: { anthropic: { toolStreaming: false } },
      stopWhen: isStepCount(3),
    })
    const steps = await result.steps
    expect(steps.map(({ finishReason }) => finishReason)).toEqual(['tool-calls', 'stop'])
    expect(steps[0]?.toolResults[0]?.output).toEqual({ place: 'Zürich', degrees: 21 })
    // OpenAI's chat completions keep their thoughts to themselves.
    if (dialect[1] !== 'openai-chat-completions') expect(steps[0]?.reasoningText).toBe('A tool would help.')
    expect(JSON.stringify(world.server.requests[1]?.body)).toContain('21')
  })

  it.each(DIALECTS)('%s, %s: gives the reason of a refusal', async (...dialect) => {
    world.server.next({ refuse: { status: 401, message: 'This key is wrong' } })
    const answer = generateText({ model: await create(dialect), prompt: 'Hi' })
    await expect(answer).rejects.toMatchObject({ message: 'This key is wrong', statusCode: 401 })
  })

  it.each(DIALECTS)('%s, %s: keeps what was said before the answer broke off', async (...dialect) => {
    const model = await create(dialect)
    for (const by of ['error', 'event', 'character', 'close'] as const) {
      world.server.next({ text: ['Grüezi ', 'mitenand, ', 'schöne ', 'Tag'], breakOff: { after: 2, by } })
      const onError = vi.fn()
      let text = ''
      try {
        for await (const piece of streamText({ model, prompt: 'Hi', onError }).textStream) text += piece
      } catch (error) {
        onError(error)
      }
      expect(text, by).toBe('Grüezi mitenand, ')
      expect(onError, by).toHaveBeenCalled()
    }
  })

  it('reads characters and events that arrive in pieces', async () => {
    for (const dialect of DIALECTS) {
      world.server.next({ text: 'Grüezi mitenand, 世界', chunkSize: 7 })
      expect(await streamText({ model: await create(dialect), prompt: 'Hi' }).text).toBe(
        'Grüezi mitenand, 世界',
      )
    }
  })
})

describe('provider options reach the service', () => {
  const effort = { reasoningEffort: 'low' }
  const reasoning = { reasoning: { effort: 'low' } }
  const thinking = { thinking: { type: 'enabled', budgetTokens: 2048 } }
  it.each<[string | undefined, EndpointType, string, Record<string, JSONValue>, object]>([
    [
      undefined,
      'openai-chat-completions',
      'm',
      { ...effort, top_a: 1 },
      { reasoning_effort: 'low', top_a: 1 },
    ],
    ['openai', 'openai-responses', 'gpt-5', effort, reasoning],
    ['openai', 'openai-chat-completions', 'gpt-5', effort, { reasoning_effort: 'low' }],
    ['azure-openai', 'openai-responses', 'gpt-5', effort, reasoning],
    ['azure-openai', 'openai-chat-completions', 'gpt-5', effort, { reasoning_effort: 'low' }],
    [
      'azure-openai',
      'anthropic-messages',
      'claude-sonnet-4-5',
      thinking,
      { thinking: { budget_tokens: 2048 } },
    ],
    ['anthropic', 'anthropic-messages', 'claude-sonnet-4-5', thinking, { thinking: { budget_tokens: 2048 } }],
    [
      'gemini',
      'google-generate-content',
      'gemini-2.5-pro',
      { thinkingConfig: { thinkingBudget: 9 } },
      { generationConfig: { thinkingConfig: { thinkingBudget: 9 } } },
    ],
    ['ollama', 'ollama-chat', 'm', { think: true, num_ctx: 9 }, { think: true, options: { num_ctx: 9 } }],
    ['grok', 'openai-responses', 'grok-4', effort, reasoning],
    ['grok', 'openai-chat-completions', 'grok-4', effort, { reasoning_effort: 'low' }],
    [
      'deepseek',
      'openai-chat-completions',
      'deepseek-chat',
      { thinking: { type: 'enabled' } },
      { thinking: { type: 'enabled' } },
    ],
    ['openrouter', 'openai-chat-completions', 'm', reasoning, reasoning],
    ['new-api', 'openai-chat-completions', 'm', effort, { reasoning_effort: 'low' }],
    ['new-api', 'openai-responses', 'gpt-5', effort, reasoning],
    ['new-api', 'anthropic-messages', 'claude-sonnet-4-5', thinking, { thinking: { budget_tokens: 2048 } }],
    [
      'new-api',
      'google-generate-content',
      'gemini-2.5-pro',
      { thinkingConfig: { thinkingBudget: 9 } },
      { generationConfig: { thinkingConfig: { thinkingBudget: 9 } } },
    ],
    ['zentriin', 'openai-responses', 'gpt-5', effort, reasoning],
    ['zentriin', 'openai-chat-completions', 'm', effort, { reasoning_effort: 'low' }],
  ])('of %s over %s for %s', async (preset, endpointType, modelId, options, expected) => {
    const provider = world.createProvider(preset, endpointType)
    const config = await providerToAiSdkConfig(
      provider,
      world.createModel(provider, modelId, { endpointTypes: [endpointType] }),
    )
    const providerOptions = { [config.providerOptionsKey]: options }
    await generateText({ model: await createLanguageModel(config), prompt: 'Hi', providerOptions })
    expect(world.server.requests[0]?.body).toMatchObject(expected)
  })
})

it.each<[string | undefined, Partial<CreateProviderDto>, object]>([
  [
    undefined,
    { apiFeatures: { developerRole: true, arrayContent: false } },
    {
      messages: [
        { role: 'developer', content: 'Be kind' },
        { role: 'user', content: 'Read this\n\nIt is short' },
      ],
    },
  ],
  ['new-api', { apiFeatures: { developerRole: true } }, { messages: [{ role: 'developer' }, {}] }],
  ['lmstudio', { providerSettings: { keepAliveTime: 5 } }, { ttl: 300 }],
])('asks %s as its settings say: %j', async (preset, settings, expected) => {
  const provider = world.createProvider(preset, 'openai-chat-completions', 'SERVER', settings)
  const config = await providerToAiSdkConfig(provider, world.createModel(provider, 'm'))
  const content = ['Read this', 'It is short'].map((text) => ({ type: 'text' as const, text }))
  await generateText({
    model: await createLanguageModel(config),
    system: 'Be kind',
    messages: [{ role: 'user', content }],
  })
  expect(world.server.requests[0]?.body).toMatchObject(expected)
})

it('takes the keys of a provider in turn, and says which one it took', async () => {
  const apiKeys = ['key-1', 'key-2', 'key-3'].map((key, index) => ({ id: key, key, isEnabled: index !== 1 }))
  const provider = world.createProvider(undefined, 'openai-chat-completions', 'SERVER', { apiKeys })
  const model = world.createModel(provider, 'm')
  const receipts = []
  for (let call = 0; call < 3; call += 1) {
    const { config, credentialReceipt } = await resolveProviderAiSdkConfig(provider, model)
    await generateText({ model: await createLanguageModel(config), prompt: 'Hi' })
    receipts.push(credentialReceipt)
  }
  const sent = world.server.requests.map(({ headers }) => headers['authorization'])
  expect(sent).toEqual(['Bearer key-1', 'Bearer key-3', 'Bearer key-1'])
  expect(receipts.map((receipt) => 'id' in receipt && receipt.id)).toEqual(['key-1', 'key-3', 'key-1'])
  expect(JSON.stringify(receipts)).not.toContain('"key"')

  const endpoint = resolveEffectiveEndpoint(provider, model)
  const { sdkConfig } = await resolveSdkConfig(provider, model, endpoint, 'being-tried')
  expect(sdkConfig.providerSettings.apiKey).toBe('being-tried')
})

it('asks OpenRouter what an answer cost', async () => {
  const provider = world.createProvider('openrouter', 'openai-chat-completions')
  const config = await providerToAiSdkConfig(provider, world.createModel(provider, 'm'))
  world.server.next({ text: 'Hi', usage: { cost: 0.25 } })
  const { usage } = streamText({ model: await createLanguageModel(config), prompt: 'Hi' })
  expect((await usage).raw).toMatchObject({ cost: 0.25 })
  expect(world.server.requests[0]?.body).toMatchObject({ usage: { include: true } })
})

describe('beside conversations', () => {
  it.each<[string | undefined, EndpointType]>([
    [undefined, 'openai-embeddings'],
    ['openai', 'openai-embeddings'],
    ['gemini', 'google-generate-content'],
    ['ollama', 'ollama-chat'],
    ['new-api', 'openai-embeddings'],
  ])('%s embeds texts', async (preset, endpointType) => {
    const provider = world.createProvider(preset, endpointType)
    const config = await providerToAiSdkConfig(
      provider,
      world.createModel(provider, 'embedder', { endpointTypes: [endpointType] }),
    )
    const { embeddingModel } = await extensionRegistry.createProvider(
      config.providerId,
      config.providerSettings,
    )
    const { embeddings } = await embedMany({
      model: embeddingModel(config.modelId),
      values: ['one two', 'three'],
    })
    expect(embeddings.map((vector) => vector.length)).toEqual([64, 64])
    expect(embeddings[0]).not.toEqual(embeddings[1])
  })

  it.each(['jina', 'new-api'])('%s sorts documents', async (preset) => {
    const provider = world.createProvider(preset, 'jina-rerank')
    const config = await providerToAiSdkConfig(
      provider,
      world.createModel(provider, 'ranker', { endpointTypes: ['jina-rerank'] }),
    )
    const { rerankingModel } = await extensionRegistry.createProvider(
      config.providerId,
      config.providerSettings,
    )
    const documents = ['about dogs', 'about red cats', 'cats']
    const { ranking } = await rerank({
      model: rerankingModel!(config.modelId),
      query: 'red cats',
      documents,
      topN: 2,
    })
    expect(ranking.map(({ originalIndex }) => originalIndex)).toEqual([1, 2])
  })
})

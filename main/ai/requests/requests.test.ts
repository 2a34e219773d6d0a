import { jsonSchema, tool } from 'ai'
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest'

import { DEFAULT_ASSISTANT_SETTINGS } from '@shared/data/assistant'
import type { ThinkingOption } from '@shared/data/model'
import { testAi, textOf, userMessage } from '@tests/support/testAi'

import { assistantDataService } from '@main/data/assistant/AssistantDataService'

import { serveMcpTools } from '../tools/mcpTools'
import { registry, type ToolEntry, type ToolScope } from '../tools/ToolRegistry'

/** What the services are asked, in their own words. */

type TestAi = Awaited<ReturnType<typeof testAi>>
type ModelOptions = Parameters<TestAi['addModel']>[1]

const CLAUDE = { endpoint: 'anthropic-messages', family: 'anthropic' } satisfies ModelOptions
const GEMINI = { endpoint: 'google-generate-content', family: 'google' } satisfies ModelOptions
const OLLAMA = { endpoint: 'ollama-chat', family: 'ollama' } satisfies ModelOptions
const OPENAI = { endpoint: 'openai-responses', family: 'openai' } satisfies ModelOptions

let test: TestAi
beforeEach(async () => {
  test = await testAi()
})

async function ask(
  modelId: string,
  options: ModelOptions,
  presetProviderId: string,
  settings: Partial<typeof DEFAULT_ASSISTANT_SETTINGS>,
  { prompt = '', ...request }: { prompt?: string; fastMode?: boolean } = {},
) {
  const { id: assistantId } = assistantDataService.create({
    name: 'Ann',
    prompt,
    settings: { ...DEFAULT_ASSISTANT_SETTINGS, ...settings },
  })
  const provider = { ...options?.provider, presetProviderId }
  await test.answer(test.addModel(modelId, { ...options, provider }), { assistantId, ...request })
  return test.server.requests.at(-1)!
}

it.each<[modelId: string, preset: string, ModelOptions, ThinkingOption, expected: object]>([
  ['gpt-5', 'openai', OPENAI, 'high', { reasoning: { effort: 'high' }, store: false }],
  ['grok-4.6', 'grok', { ...OPENAI, family: 'xai' }, 'high', { reasoning: { effort: 'high' }, store: false }],
  ['gpt-5', 'openrouter', { family: 'openrouter' }, 'high', { reasoning: { effort: 'high' } }],
  ['qwen3-max', 'dashscope', {}, 'high', { enable_thinking: true }],
  ['qwen3:8b', 'ollama', OLLAMA, 'high', { think: true }],
  ['gpt-oss:20b', 'ollama', OLLAMA, 'high', { think: 'high' }],
  ['qwen3-8b', 'lmstudio', {}, 'high', { messages: [{ content: 'Hello /think' }] }],
  ['qwen3-8b', 'lmstudio', {}, 'none', { messages: [{ content: 'Hello /no_think' }] }],
  ['claude-sonnet-4-5', 'anthropic', CLAUDE, 'high', { thinking: { type: 'enabled' }, max_tokens: 64000 }],
  [
    'gemini-2.5-pro',
    'gemini',
    GEMINI,
    'high',
    { generationConfig: { thinkingConfig: { includeThoughts: true } } },
  ],
])('tells %s at %s how hard to think', async (modelId, preset, options, reasoning_effort, expected) => {
  const { body } = await ask(modelId, options, preset, { reasoning_effort })
  expect(body).toMatchObject(expected)
})

it.each([
  ['claude-sonnet-5-5', 'anthropic', { thinking: { type: 'between_tools' } }],
  ['claude-opus-5-5', 'anthropic', { thinking: { type: 'adaptive' }, output_config: { effort: 'low' } }],
  ['claude-sonnet-5', 'anthropic', { thinking: { type: 'disabled' } }],
  ['o3', 'openai', { reasoning: { effort: 'low' } }],
  ['grok-4.6', 'grok', { reasoning: { effort: 'low' } }],
  ['kimi-k3', 'moonshot', { reasoning_effort: 'low' }],
  ['qwen3-235b-a22b-thinking-2507', 'dashscope', { enable_thinking: true }],
  ['qwq-plus', 'dashscope', {}],
])('has %s at %s think as little as it can about a title', async (modelId, preset, expected) => {
  const uniqueModelId = test.addService(preset, modelId)
  test.server.next('A cat')
  const { text } = await test.ai.generateText({ uniqueModelId, prompt: 'Name this', reasoningEffort: 'none' })
  expect(text).toBe('A cat')
  expect(test.server.requests.at(-1)!.body).toMatchObject(expected)
})

it.each([
  [undefined, { effort: 'high', summary: 'detailed' }],
  ['auto', { effort: 'high', summary: 'auto' }],
  // OpenAI refuses the whole request over a summary unless it knows who asks.
  ['none', { effort: 'high' }],
])('asks OpenAI for its thoughts as the user wants them: %s', async (summaryText, reasoning) => {
  const uniqueModelId = test.addService('openai', 'gpt-5', { providerSettings: { summaryText } })
  await test.answer(uniqueModelId, { reasoningEffort: 'high' })
  expect((test.server.requests.at(-1)!.body as { reasoning: object }).reasoning).toEqual(reasoning)
})

it('leaves Claude at Bedrock room to answer after it has thought', async () => {
  const options = { family: 'bedrock', provider: { providerId: 'aws' } }
  const id = 'anthropic.claude-sonnet-4-5-20250929-v1:0'
  // The model server doesn't speak as Bedrock does.
  await expect(ask(id, options, 'aws-bedrock', { reasoning_effort: 'high' })).rejects.toThrow()
  expect(test.server.requests[0]!.body).toMatchObject({
    inferenceConfig: { maxTokens: 64000 },
    additionalModelRequestFields: { thinking: { type: 'enabled' } },
  })
})

it.each<[modelId: string, preset: string, ModelOptions, expected: object]>([
  ['gpt-5', 'openai', OPENAI, { tools: [{ type: 'web_search', search_context_size: 'medium' }] }],
  ['gemini-2.5-pro', 'gemini', GEMINI, { tools: [{ googleSearch: {} }, { urlContext: {} }] }],
  ['qwen3-max', 'dashscope', {}, { enable_search: true, search_options: { forced_search: true } }],
  [
    'glm-4.6',
    'zhipu',
    { family: 'zhipu' },
    { tools: [{ type: 'web_search', web_search: { enable: true, search_engine: 'search_pro' } }] },
  ],
  ['gpt-5', 'openrouter', { family: 'openrouter' }, { plugins: [{ id: 'web', max_results: 5 }] }],
])('has %s at %s search the web', async (modelId, preset, options, expected) => {
  const { body } = await ask(modelId, options, preset, { enableWebSearch: true })
  expect(body).toMatchObject(expected)
})

it('has no pages read by the one Claude that can not', async () => {
  for (const [modelId, names] of [
    ['claude-opus-5', ['web_search']],
    ['claude-opus-5-5', ['web_fetch', 'web_search']],
  ] as const) {
    const options = { ...CLAUDE, provider: { providerId: modelId } }
    const { body } = await ask(modelId, options, 'anthropic', { enableWebSearch: true })
    expect((body as { tools: { name: string }[] }).tools.map(({ name }) => name)).toEqual(names)
  }
})

it('keeps Claude from searching where the user does not want it', async () => {
  const preferences = test.app.get('PreferenceService')
  preferences.set('chat.web_search.exclude_domains', ['*://*.spam.example/*', '<all_urls>'])
  const { body } = await ask('claude-sonnet-4-5', CLAUDE, 'anthropic', { enableWebSearch: true })
  const { tools } = body as { tools: { name: string }[] }
  expect(tools).toContainEqual(
    expect.objectContaining({ name: 'web_search', max_uses: 5, blocked_domains: ['spam.example'] }),
  )
})

it('marks what Claude shall remember, where that pays', async () => {
  const marker = '"cache_control"'
  const long = { prompt: 'You are kind. '.repeat(500) }
  const short = await ask('claude-sonnet-4-5', { ...CLAUDE, provider: { providerId: 'a' } }, 'anthropic', {})
  expect(JSON.stringify(short.body)).not.toContain(marker)
  const { body } = await ask(
    'claude-sonnet-4-5',
    { ...CLAUDE, provider: { providerId: 'b' } },
    'anthropic',
    {},
    long,
  )
  const { system, messages } = body as Record<string, unknown>
  expect(JSON.stringify(system)).toContain(marker)
  expect(JSON.stringify(messages)).toContain(marker)
})

it.each([
  [{}, {}, true],
  [{ streamOutput: false }, {}, undefined],
  [{}, { supportsStreaming: false }, undefined],
])('asks for the answer in pieces, unless the assistant (%j) or the model (%j) says no', async (...given) => {
  const [settings, model, expected] = given
  const { body } = await ask('gpt-4o', model, 'openai', settings)
  expect((body as { stream?: boolean }).stream).toBe(expected)
})

it('tells the makers behind the AI gateway how hard to think, each in its own words', async () => {
  const provider = { providerId: 'gateway', defaultChatEndpoint: 'openai-chat-completions' as const }
  const options = { family: 'gateway', provider }
  // The model server doesn't speak as the gateway does.
  await expect(
    ask('anthropic/claude-sonnet-4.5', options, 'gateway', { reasoning_effort: 'high' }),
  ).rejects.toThrow()
  expect(test.server.requests[0]!.body).toMatchObject({
    providerOptions: { anthropic: { thinking: { type: 'enabled' } } },
  })
})

it('sends parameters to chat completions as the user has spelled them', async () => {
  const customParameters = ['top_k', 'max_completion_tokens'].map((name) => ({
    name,
    type: 'number' as const,
    value: 50,
  }))
  const { body } = await ask('gpt-4o', {}, 'lmstudio', { customParameters, enableMaxTokens: true })
  expect(body).toMatchObject({ top_k: 50, max_completion_tokens: 50 })
  expect(body).not.toHaveProperty('max_tokens')
})

it('offers the tools that are ready, and those of MCP servers as they are now', async () => {
  const inputSchema = jsonSchema({ type: 'object' })
  const entry = (name: string, more: Partial<ToolEntry>): ToolEntry => ({
    name,
    namespace: 'test',
    description: '',
    defer: 'never',
    applies: () => true,
    tool: tool({ inputSchema }),
    ...more,
  })
  const isWanted = ({ webToolRoutes }: ToolScope) => webToolRoutes.webSearch === 'client'
  let isReady = false
  registry.register(entry('web_search', { isReady: async () => isReady, applies: isWanted }))
  const endServing = serveMcpTools({
    resolveAssistantMcpToolIds: async () => ['mcp__a__b'],
    syncMcpToolsToRegistry: async (target, { selectedToolIds }) => {
      for (const id of selectedToolIds) {
        target.register(entry(id, { applies: ({ mcpToolIds }) => mcpToolIds.has(id) }))
      }
    },
  })
  onTestFinished(() => {
    endServing()
    for (const name of ['web_search', 'mcp__a__b']) registry.deregister(name)
  })
  const toolsOf = async (providerId: string) => {
    const { call } = await ask('gpt-4o', { provider: { providerId } }, 'lmstudio', { enableWebSearch: true })
    return call!.tools
  }
  expect(await toolsOf('a')).toEqual(['mcp__a__b'])
  isReady = true
  expect(await toolsOf('b')).toEqual(['mcp__a__b', 'web_search'])
})

it('takes the fast lane only where there is one', async () => {
  const tier = async (options: ModelOptions, preset: string) => {
    const request = await ask('gpt-5', options, preset, {}, { fastMode: true })
    return (request.body as { service_tier?: string }).service_tier
  }
  expect(await tier({ ...OPENAI, provider: { providerId: 'a' } }, 'openai')).toBe('priority')
  expect(await tier({ provider: { providerId: 'b' } }, 'lmstudio')).toBeUndefined()
})

it('hands a PDF file to the gateway that keeps it, and then only names it', async () => {
  const { addModel, answer, server } = test
  const provider = { presetProviderId: 'zentriin' }
  const model = addModel('gpt-5', { endpoint: 'openai-responses', family: 'zentriin', provider })
  const url = 'data:application/pdf;base64,AAAA'
  const file = { type: 'file', mediaType: 'application/pdf', filename: 'a.pdf', url } as const
  const messages = [{ ...userMessage('Read!'), parts: [file] }]
  server.serve('/api/v1/files/document', { file_id: 'doc-1' })
  await answer(model, { messages })
  const [upload, request] = server.requests
  expect(upload!.headers).toMatchObject({ authorization: 'Bearer key-of-the-test' })
  expect(upload!.body).toContain('filename="a.pdf"')
  expect(request!.body).toMatchObject({ input: [{ content: [{ type: 'input_file', file_id: 'doc-1' }] }] })

  server.serve('/api/v1/files/document', {}, 200)
  await expect(answer(model, { messages })).rejects.toThrow('returned no file ID')
})

describe('tool calls that DeepSeek writes into its text', () => {
  const call = (bars: string, block: string) => {
    const tag = `${bars}DSML${bars}`
    return [
      `Let me see. <${tag}${block}><${tag}invoke name="weather">`,
      `<${tag}parameter name="city" string="true">Lyon</${tag}parameter>`,
      `<${tag}parameter name="days" string="false">3</${tag}parameter></${tag}invoke></${tag}${block}>`,
    ].join('\n')
  }

  it.each([
    ['in one piece', [call('｜', 'tool_calls')]],
    ['letter by letter', call('｜｜', 'function_calls').split('')],
  ])('are carried out: %s', async (_how, text) => {
    const { addModel, answer, server } = test
    const inputs: unknown[] = []
    const { jsonSchema, tool } = await import('ai')
    const weather = tool({
      inputSchema: jsonSchema({ type: 'object' }),
      execute: (input) => {
        inputs.push(input)
        return 'Sun'
      },
    })
    server.next({ text }, 'It is sunny.')
    const message = await answer(addModel('deepseek-v3.2'), { callOverrides: { tools: { weather } } })
    expect(inputs).toEqual([{ city: 'Lyon', days: 3 }])
    expect(textOf(message)).toBe('Let me see. It is sunny.')
  })

  it('are left as they are when they are none', async () => {
    const { addModel, answer, server } = test
    const text = ['a < b ', '<', '｜DSML｜tool_calls>', ' and no more']
    server.next({ text })
    const message = await answer(addModel('deepseek-v3.2'), { messages: [userMessage('Hi')] })
    expect(textOf(message)).toBe(text.join(''))
  })
})

import type { EndpointType } from '@shared/data/model'
import { generateText, streamText } from 'ai'
import { testProviders } from '@tests/modelServer/testProviders'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'

import { createLanguageModel } from './languageModel'
import { providerToAiSdkConfig } from './sdkConfig'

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
    ['huggingface', 'openai-responses', 'SERVER', 'some-model', '/v1/responses'],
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

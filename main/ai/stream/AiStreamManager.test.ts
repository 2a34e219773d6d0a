import { describe, expect, it, vi } from 'vitest'

import { testStreams } from '@tests/support/testStreams'

vi.mock('@runtime', async (original) => {
  const { fakeWindow } = await import('@tests/support/fakeWindow')
  return { ...(await original<object>()), createWindow: fakeWindow }
})

const DIALECTS = [
  ['openai-chat-completions', undefined, 'gpt-4o'],
  ['openai-responses', 'openai', 'gpt-5'],
  ['anthropic-messages', 'anthropic', 'claude-sonnet-4-5'],
  ['google-generate-content', 'google', 'gemini-2.5-pro'],
  ['ollama-chat', 'ollama', 'qwen3:8b'],
] as const

describe('a message', () => {
  it.each(DIALECTS)('is answered, live and stored, over %s', async (endpoint, family, modelId) => {
    const { addModel, addTopic, server, window, readPath, untilStatus } = await testStreams()
    const topicId = addTopic(addModel(modelId, endpoint, family))
    server.next({ reasoning: 'Hm.', text: 'Good morning' })
    const { mode, reservedMessages, placeholderIds, userMessageId } = await window.say(topicId, 'Hello')
    expect(mode).toBe('started')
    expect(reservedMessages).toMatchObject([
      { id: userMessageId, role: 'user', parts: [{ text: 'Hello' }] },
      { id: placeholderIds![0], role: 'assistant', parts: [], metadata: { status: 'pending' } },
    ])
    await untilStatus(topicId, 'done')
    const chunks = window.payloadsOf('ai.stream.chunk')
    expect(chunks.map(({ seq }) => seq)).toEqual(chunks.map((_, index) => index + 1))
    expect(window.payloadsOf('ai.stream.done')).toMatchObject([{ status: 'success', isTopicDone: true }])
    expect(readPath(topicId)).toMatchObject([
      { role: 'user', status: 'success' },
      {
        id: placeholderIds![0],
        status: 'success',
        data: {
          parts: [{ type: 'step-start' }, { type: 'reasoning' }, { type: 'text', text: 'Good morning' }],
        },
        stats: { requestCount: 1, contextTokens: expect.any(Number) as number },
      },
    ])
  })
})

import Anthropic from '@anthropic-ai/sdk'
import { expect, it } from 'vitest'

import { aiUsageRecordService } from '../data/usage/AiUsageRecordService'
import { testGateway } from '@tests/support/testGateway'

const hello = (model: string) => ({
  model,
  max_tokens: 1000,
  messages: [{ role: 'user' as const, content: 'Hello' }],
})

it('gives each session of an agent a key of its own, for messages alone and for as long as it lives', async () => {
  const { gateway, addModel } = await testGateway()
  const model = addModel('openai-responses')
  const source = { type: 'agent', id: 'agent-1', name: 'Ada' }
  const usageContext = { source, assistantMessageId: 'message-1' }
  const access = await gateway.openAgentSession('session-1', () => ({ usageContext }))
  const other = await gateway.openAgentSession('session-2', () => ({}))
  expect(gateway.isRunning()).toBe(false)

  const clientOf = ({ baseUrl: baseURL, apiKey, usageHeaders }: typeof access) =>
    new Anthropic({ baseURL, apiKey, defaultHeaders: usageHeaders, maxRetries: 0 })
  const client = clientOf(access)
  const { usage } = await client.messages.create(hello(model))
  await clientOf(other).messages.create(hello(model))
  expect(
    aiUsageRecordService.getMessageUsageProjection({ kind: 'agent-session', id: 'message-1' }),
  ).toMatchObject({
    inputTokens: usage.input_tokens,
    outputTokens: usage.output_tokens,
  })

  await expect(client.models.list()).rejects.toMatchObject({ status: 403 })
  access.close()
  await expect(client.messages.create(hello(model))).rejects.toMatchObject({ status: 403 })
  await expect(clientOf(other).messages.countTokens(hello(model))).resolves.toEqual({ input_tokens: 5 })
})

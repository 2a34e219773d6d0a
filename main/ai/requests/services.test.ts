import { randomFillSync } from 'node:crypto'

import { createCanvas } from '@napi-rs/canvas'
import { jsonSchema, tool } from 'ai'
import { describe, expect, it } from 'vitest'

import type { ChatMessage } from '@shared/ai/chat'
import type { MessagePart } from '@shared/data/message'
import { isNonChatModel } from '@shared/data/model'
import { AZURE } from '@tests/modelServer/realAddresses'
import { testAi, textOf, userMessage } from '@tests/support/testAi'

import { modelService } from '../../data/model/ModelService'
import { providerRegistryService } from '../../data/provider/ProviderRegistryService'

type TestAi = Awaited<ReturnType<typeof testAi>>

/** Every service that the program knows, at its own address, played by a stand-in that refuses what the real one refuses. */

/** The tools of well-known servers, whose schemas some services refuse. */
const odd = (inputSchema: object) => tool({ inputSchema: jsonSchema(inputSchema), execute: () => 'Sun' })
const tools = {
  weather: odd({ type: 'object' }),
  branches: odd({
    type: 'object',
    oneOf: [{ properties: { a: { type: 'string' } }, required: ['a', 'b'] }, {}],
  }),
  lists: odd({
    type: 'object',
    properties: {
      list: { type: 'array' },
      pair: { type: 'array', items: [{ type: 'string' }, {}] },
      any: { description: 'Anything' },
      either: { type: 'string', anyOf: [{ minLength: 1 }, { $ref: '#/$defs/word' }] },
      word: { $ref: '#/$defs/word', description: 'A word' },
    },
    $defs: { word: { enum: ['a', 'b'] } },
  }),
}
const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** What another model has said at another service: Kimi numbers its calls, GPT keeps its thoughts to itself. */
const fromElsewhere = (toolCallId: string, thought: MessagePart[]): ChatMessage => ({
  id: toolCallId,
  role: 'assistant',
  modelId: 'elsewhere::model',
  parts: [
    ...thought,
    { type: 'tool-weather', toolCallId, state: 'output-available', input: {}, output: 'Sun' } as MessagePart,
    { type: 'text', text: 'Sunny' },
  ],
})
const kimi = fromElsewhere('functions.weather:0', [{ type: 'reasoning', text: 'Hm.' }])
const gpt = fromElsewhere('call_Zq3xAaBbCcDdEeFf', [])

it('is answered by every service over a whole conversation', async () => {
  const { addService, ai, answer, server } = await testAi()
  server.reply = ({ call }) =>
    call!.tools.length && !call!.isToolAnswer
      ? { reasoning: 'Let me see.', toolCalls: [{ name: 'weather', input: { city: 'Lyon' } }] }
      : { reasoning: 'So.', text: 'Yes' }
  server.serve('/copilot_internal/v2/token', { token: 'short-lived', expires_at: Date.now() })
  for (const [service, modelId, provider] of [...listServices(), ...BY_HAND]) {
    const uniqueModelId = addService(service, modelId, provider)
    const levels = modelService.getByKey(service, modelId).reasoning?.selectableEfforts ?? []
    const messages: ChatMessage[] = []
    const turns: [ChatMessage, ...ChatMessage[]][] = [
      [userMessage('What is the weather?')],
      [{ ...userMessage(''), parts: [{ type: 'file', mediaType: 'image/png', url: PICTURE }] }],
      [userMessage('And there?'), kimi, userMessage('And there?'), gpt, userMessage('Sure?')],
      [userMessage('Thanks')],
    ]
    for (const [turn, said] of turns.entries()) {
      messages.push(...said)
      const reasoningEffort = levels[turn % levels.length]
      const request = { messages, reasoningEffort, callOverrides: { tools } }
      messages.push({ ...(await answer(uniqueModelId, request)), modelId: uniqueModelId })
    }
    const title = { system: 'Name it', prompt: 'A: Thanks', reasoningEffort: 'none' } as const
    await ai.generateText({ uniqueModelId, ...title })
  }
  // Also none that was mended after it.
  expect(server.requests.flatMap(({ refusal = [] }) => refusal)).toEqual([])
})

/** Those that need more than a key, and what they serve in a way of its own. */
const BY_HAND: [service: string, modelId: string, provider?: Parameters<TestAi['addService']>[2]][] = [
  ['azure-openai', 'gpt-5.5', { endpointConfigs: { 'openai-chat-completions': { baseUrl: AZURE } } }],
  ['azure-openai', 'claude-opus-5-5'],
  [
    'copilot',
    'claude-opus-5-5',
    { authConfig: { type: 'oauth', clientId: 'c', accessToken: 'github-sign-in' } },
  ],
  ['opencode', 'gpt-5.5'],
  ['openrouter', 'google/gemini-4-argon'],
]

/** Models that relays pass on, each asked at some of them. */
const RELAYED = [
  'claude-opus-5-5',
  'gemini-2.5-pro',
  'kimi-k3',
  'deepseek-v4-pro',
  'mistral-large-4',
  'glm-5.3',
]

function listServices(): [service: string, modelId: string][] {
  return providerRegistryService
    .getLoader()
    .loadProviders()
    .filter(({ id, defaultChatEndpoint: chat, endpointConfigs }) => {
      // The AI gateway speaks a protocol of its own.
      return chat && endpointConfigs?.[chat]?.baseUrl && !['copilot', 'gateway'].includes(id)
    })
    .map(({ id }, index) => {
      const source = { providerId: id, presetProviderId: id }
      const offered = providerRegistryService
        .listProviderRegistryModels(source)
        .find((model) => !isNonChatModel(model))
      return [id, offered?.apiModelId ?? RELAYED[index % RELAYED.length]!]
    })
}

it.each([
  ['anthropic', 'claude-opus-5-5'],
  ['302ai', 'claude-opus-5-5'],
])('Claude at %s goes on when its instructions have changed', async (service, modelId) => {
  const { addService, answer, server } = await testAi()
  const model = addService(service, modelId, { defaultChatEndpoint: 'anthropic-messages' })
  server.next({ reasoning: 'Hm.', text: 'Yes' }, 'No')
  const messages = [userMessage('One?')]
  messages.push({ ...(await answer(model, { messages })), modelId: model }, userMessage('Two?'))
  expect(textOf(await answer(model, { messages, callOverrides: { tools } }))).toBe('No')
})

it('GPT goes on for another account than that which its thoughts are from', async () => {
  const { addService, answer, server } = await testAi()
  const apiKeys = ['one', 'two'].map((key) => ({ id: key, key, isEnabled: true }))
  const model = addService('openai', 'gpt-5.5', { apiKeys })
  server.reply = { reasoning: 'Hm.', text: 'Yes' }
  const messages = [userMessage('One?')]
  messages.push({ ...(await answer(model, { messages })), modelId: model }, userMessage('Two?'))
  expect(textOf(await answer(model, { messages }))).toBe('Yes')
})

it('a model of OpenAI that never thinks goes on after one that does', async () => {
  const { addService, answer, server } = await testAi()
  const [thinking, other] = ['gpt-5.5', 'gpt-4o'].map((modelId) => addService('openai', modelId))
  server.next({ reasoning: 'Hm.', text: 'Yes' }, 'No')
  const messages = [userMessage('One?')]
  messages.push({ ...(await answer(thinking!, { messages })), modelId: thinking }, userMessage('Two?'))
  expect(textOf(await answer(other!, { messages }))).toBe('No')
})

it('lets Claude forget what it thought when its tools have changed within a turn', async () => {
  const { addService, answer, server } = await testAi()
  const model = addService('302ai', 'claude-opus-5-5', { defaultChatEndpoint: 'anthropic-messages' })
  server.next({ reasoning: 'Hm.', toolCalls: [{ name: 'weather', input: {} }] }, 'Sunny')
  const question = userMessage('What is the weather?')
  const said = await answer(model, { messages: [question], callOverrides: { tools } })
  const begun = { ...said, modelId: model, parts: said.parts.filter(({ type }) => type !== 'text') }
  server.next('Still sunny')
  const { weather } = tools
  const messages = [question, begun]
  expect(textOf(await answer(model, { messages, callOverrides: { tools: { weather } } }))).toBe('Still sunny')
  expect(server.requests.at(-2)!.refusal).toContain('signature')
})

it.each([
  ['tools while it thinks', 'openai', 'gpt-5.5', 'together', { reasoning_effort: 'none' }],
  ['the thoughts of others', 'cerebras', 'gpt-oss-120b', 'together', {}],
  ['a switch for thinking', 'silicon', 'gpt-5', 'modelscope', {}],
])('asks a relay once more that refuses %s, and then never again', async (...given) => {
  const [, as, modelId, presetProviderId, expected] = given
  const { addModel, answer, server } = await testAi({ as })
  const model = addModel(modelId, { provider: { providerId: 'relay', presetProviderId } })
  server.next({ reasoning: 'Hm.', text: 'Yes' })
  const messages = [userMessage('One?')]
  messages.push({ ...(await answer(model, { messages })), modelId: model }, userMessage('Two?'))
  for (let turn = 0; turn < 2; turn += 1)
    await answer(model, { messages, reasoningEffort: 'high', callOverrides: { tools } })
  expect(server.requests.filter(({ refusal }) => refusal)).toHaveLength(1)
  expect(server.requests.at(-1)!.body).toMatchObject(expected)
})

it.each([
  ['mistral', 'mistral-large-4'],
  ['perplexity', 'sonar-pro'],
  ['deepseek', 'deepseek-v4-pro'],
])('goes on at %s where answers were stopped behind two calls or at once', async (service, modelId) => {
  const { addService, answer, server } = await testAi()
  const stopped = fromElsewhere('call_1', [])
  stopped.parts = [stopped.parts[0]!, { ...stopped.parts[0]!, toolCallId: 'call_2' } as MessagePart]
  const messages = [userMessage('One?'), stopped, userMessage('Two?'), userMessage('Three?')]
  await answer(addService(service, modelId), { messages })
  expect(JSON.stringify(server.requests[0]!.body)).toMatch(/Sun.*Two\?.*\\n\\nThree\?/)
})

it('takes no wish from later questions over a refusal that had another reason', async () => {
  const { addModel, answer, server } = await testAi()
  const model = addModel('gpt-5', { provider: { providerId: 'relay' } })
  const refuse = { status: 400, message: 'Unknown parameter "a". Known: reasoning_effort, stream_options' }
  server.next({ refuse }, { refuse }, { refuse })
  await expect(answer(model, { reasoningEffort: 'high' })).rejects.toThrow('Unknown parameter')
  await answer(model, { reasoningEffort: 'high' })
  expect(server.requests.at(-1)!.body).toMatchObject({ reasoning_effort: 'high' })
})

describe('files that services refuse', () => {
  const asUrl = (mediaType: string, bytes: Uint8Array) =>
    `data:${mediaType};base64,${Buffer.from(bytes).toString('base64')}`
  const picture = (width: number, height: number, isNoisy = false) => {
    const canvas = createCanvas(width, height)
    if (isNoisy) {
      const context = canvas.getContext('2d')
      const noise = context.createImageData(width, height)
      // Nothing in it can be packed.
      randomFillSync(noise.data)
      context.putImageData(noise, 0, 0)
    }
    return canvas.encodeSync('png')
  }
  const bitmap = Buffer.alloc(58)
  bitmap.write('BM')
  for (const [at, value] of [58, 0, 54, 40, 1, 1, 0x18_0001].entries()) bitmap.writeInt32LE(value, 2 + at * 4)

  it.each([
    ['a large photo', 'image/png', () => picture(1600, 1600, true)],
    ['a long page', 'image/png', () => picture(20, 9000)],
    ['a bitmap', 'image/bmp', () => bitmap],
    ['a drawing', 'image/svg+xml', () => Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>')],
    ['something else', 'image/tiff', () => Buffer.from('II*')],
  ])('end no chat: %s', async (_name, mediaType, make) => {
    const { addService, answer } = await testAi()
    const file = { type: 'file', mediaType, url: asUrl(mediaType, make()), filename: 'a' } as const
    const messages = [{ ...userMessage(''), parts: [file] }]
    for (const [service, modelId] of [
      ['anthropic', 'claude-opus-5-5'],
      ['gemini', 'gemini-2.5-pro'],
      ['openai', 'gpt-5'],
    ] as const)
      await answer(addService(service, modelId), { messages })
  })

  it('end no chat: several of them that are too much together', async () => {
    const { addService, answer, server } = await testAi()
    const scan = asUrl('application/pdf', Buffer.alloc(9_000_000, '%PDF /Type /Page '.padEnd(1_000_000)))
    const pdf = { type: 'file', mediaType: 'application/pdf', url: scan, filename: 'a.pdf' } as const
    const photo = asUrl('image/png', picture(900, 900, true))
    const photos = Array(5).fill({ type: 'file', mediaType: 'image/png', url: photo, filename: 'a.png' })
    const messages = [{ ...userMessage(''), parts: [pdf, ...photos, pdf, pdf] as MessagePart[] }]
    await answer(addService('anthropic', 'claude-opus-5-5'), { messages })
    expect(JSON.stringify(server.requests[0]!.body).match(/"type":"document"/g)).toHaveLength(1)
  })

  it.each([
    ['anthropic-messages', 'anthropic', ['video/mp4', 'audio/wav']],
    ['openai-responses', 'openai', ['video/mp4', 'audio/wav']],
    ['openai-chat-completions', undefined, ['audio/ogg']],
  ] as const)('end no chat over %s: sound and films', async (endpoint, family, mediaTypes) => {
    const { addModel, answer } = await testAi()
    const model = addModel('any', { endpoint, family, inputModalities: ['text', 'audio', 'video'] })
    const files = mediaTypes.map(
      (mediaType) => ({ type: 'file', mediaType, url: asUrl(mediaType, Buffer.from('film')) }) as const,
    )
    await answer(model, { messages: [{ ...userMessage(''), parts: files }] })
  })
})

import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { type ToolSet, tool } from 'ai'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { z } from 'zod'

import type { ChatMessage } from '@shared/ai/chat'
import { DEFAULT_ASSISTANT_SETTINGS } from '@shared/data/assistant'
import type { MessagePart, ToolPart } from '@shared/data/message'
import type { UsageStatistics } from '@shared/data/usage'
import type { AI_REQUEST_FAILED } from '@shared/ipc/ai'
import type { IpcError } from '@shared/ipc/IpcError'
import type { Answer } from '@tests/modelServer'
import { testAi, textOf, userMessage } from '@tests/support/testAi'

import { loggerService } from '../core/logger'
import { assistantDataService } from '../data/assistant/AssistantDataService'
import { messageService } from '../data/message/MessageService'
import { providerService } from '../data/provider/ProviderService'
import { topicService } from '../data/topic/TopicService'
import { aiUsageRecordService } from '../data/usage/AiUsageRecordService'
import { aiHandlers } from './aiHandlers'
import { copilotService } from './providers/copilotService'

const DIALECTS = [
  { endpoint: 'openai-chat-completions', family: undefined, modelId: 'gpt-4o' },
  { endpoint: 'openai-responses', family: 'openai', modelId: 'gpt-5' },
  { endpoint: 'anthropic-messages', family: 'anthropic', modelId: 'claude-sonnet-4-5' },
  { endpoint: 'google-generate-content', family: 'google', modelId: 'gemini-2.5-pro' },
  { endpoint: 'ollama-chat', family: 'ollama', modelId: 'qwen3:8b' },
  {
    endpoint: 'openai-chat-completions',
    family: 'openrouter',
    modelId: 'qwen/qwen3-max',
    provider: { providerId: 'my-openrouter', presetProviderId: 'openrouter', endpointConfigs: undefined },
  },
] as const

describe.each(DIALECTS)('over $endpoint ($family)', ({ modelId, ...dialect }) => {
  it('streams an answer, with its thoughts and its tokens', async () => {
    const { addModel, answer, server } = await testAi()
    server.next({ reasoning: 'Let me see.', text: 'Good morning' })
    const message = await answer(addModel(modelId, dialect), {
      messageId: 'answer-1',
      reasoningEffort: 'high',
    })
    expect(message).toMatchObject({ id: 'answer-1', role: 'assistant' })
    expect(message.parts).toMatchObject([
      { type: 'step-start' },
      { type: 'reasoning', text: 'Let me see.' },
      { type: 'text', text: 'Good morning' },
    ])
    expect(message.metadata?.stats).toMatchObject({ inputTokens: 1, outputTokens: 5, contextTokens: 6 })
  })

  it('does not take for complete what ends without a word', async () => {
    const { addModel, answer, server } = await testAi()
    const model = addModel(modelId, dialect)
    for (const after of [0, 1, 2]) {
      server.next({ text: ['One ', 'two ', 'three'], breakOff: { after, by: 'end' } })
      await expect(answer(model)).rejects.toThrow('without a finish')
    }
  })

  it('carries out a tool call and tells the model its result', async () => {
    const { addModel, answer, server } = await testAi()
    server.next({ toolCalls: [{ name: 'weather', input: { city: 'Lyon' } }] }, 'It is sunny.')
    const message = await answer(addModel(modelId, dialect), { callOverrides: { tools: { weather } } })
    expect(textOf(message)).toBe('It is sunny.')
    expect(message.parts).toContainEqual(
      expect.objectContaining({ type: 'tool-weather', state: 'output-available', output: 'Sun over Lyon' }),
    )
    expect(JSON.stringify(server.requests[1]!.body)).toContain('Sun over Lyon')
  })

  it('goes on with a conversation whose calls were never answered', async () => {
    const { addModel, answer, server } = await testAi()
    const calls = ['input-streaming', 'input-available', 'approval-requested', 'cancelled'].map(
      (state, at) => ({
        type: 'tool-weather',
        toolCallId: `call-${at}`,
        state,
        input: { city: 'Lyon' },
        ...(state === 'approval-requested' && { approval: { id: 'approval-1' } }),
      }),
    ) as MessagePart[]
    // They were cut off: one when the model had just named the tool, one in its arguments.
    for (const input of [undefined, '{"city": "Ly']) {
      const cut = { type: 'tool-weather', toolCallId: `cut-${input}`, state: 'output-error', errorText: 'No' }
      calls.push({ ...cut, input } as MessagePart)
    }
    const messages: ChatMessage[] = [
      { id: '1', role: 'assistant', parts: [{ type: 'text', text: 'Hello, I am here.' }] },
      userMessage('What is the weather?'),
      { id: '2', role: 'assistant', parts: [{ type: 'text', text: 'I shall look.' }, ...calls] },
      { id: '3', role: 'assistant', parts: [] },
      userMessage('Well?'),
    ]
    server.next('Sorry.')
    const message = await answer(addModel(modelId, dialect), {
      messages,
      callOverrides: { tools: { weather } },
    })
    expect(textOf(message)).toBe('Sorry.')
    expect(server.requests[0]!.call!.prompt).toMatch(/Well\?$/)
  })

  it('goes on with a conversation in which other services have searched the web', async () => {
    const { addModel, answer, server } = await testAi()
    const parts = [...ownSearches, { type: 'text' as const, text: 'It is A.' }]
    const messages: ChatMessage[] = [
      userMessage('What?'),
      { id: '1', role: 'assistant', parts },
      userMessage('Well?'),
    ]
    server.next('Fine.')
    expect(textOf(await answer(addModel(modelId, dialect), { messages }))).toBe('Fine.')
    expect(JSON.stringify(server.requests[0]!.body)).toContain('It is A.')
  })
})

it.each(DIALECTS.slice(1, 4))(
  'hands the proof of a thought back over $endpoint, to the service alone that gave it',
  async ({ modelId, ...dialect }) => {
    const { addModel, answer, server } = await testAi()
    const model = addModel(modelId, dialect)
    const proof = 'gAAA'
    const providerMetadata = {
      anthropic: { signature: proof },
      openai: { itemId: 'rs_1', reasoningEncryptedContent: proof },
      google: { thoughtSignature: proof },
    }
    for (const author of [model, 'other::model']) {
      const parts: MessagePart[] = [
        { type: 'reasoning', text: 'Hm.', providerMetadata },
        { type: 'text', text: 'It is A.', providerMetadata },
      ]
      const said: ChatMessage = { id: '1', role: 'assistant', parts, modelId: author }
      await answer(model, { messages: [userMessage('What?'), said, userMessage('Well?')] })
    }
    expect(server.requests.map(({ body }) => JSON.stringify(body).includes(proof))).toEqual([true, false])
  },
)

/** What Claude and GPT have looked up by themselves. */
const ownSearches = [
  {
    toolCallId: 'srvtoolu_1',
    output: [
      {
        type: 'web_search_result',
        url: 'https://a.example',
        title: 'A',
        pageAge: null,
        encryptedContent: 'x',
      },
    ],
  },
  { toolCallId: 'ws_1', output: { action: { type: 'search', query: 'a' } } },
].map((call) => {
  const part = { type: 'tool-web_search', state: 'output-available', input: { query: 'a' } }
  return { ...part, ...call, providerExecuted: true } as MessagePart
})

const weather = tool({
  description: 'The weather of a city',
  inputSchema: z.object({ city: z.string() }),
  execute: ({ city }) => `Sun over ${city}`,
})

describe('what a service sends', () => {
  const piece = (delta: object, more = {}) => JSON.stringify({ choices: [{ index: 0, delta }], ...more })
  const end = JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] })

  async function hear(events: string[], contentType = 'text/event-stream') {
    const { addModel, answer } = await testAi()
    const model = addModel('gpt-4o')
    vi.stubGlobal('fetch', async () => {
      const body = contentType.includes('event-stream')
        ? events.map((data) => `data: ${data}\r\n\r\n`).join('')
        : events.join('')
      return new Response(body, { headers: { 'content-type': contentType } })
    })
    return answer(model)
  }

  it.each([
    ['{}'],
    ['{"type":"ping"}'],
    [''],
    ['keepalive'],
    ['{"choices":null}'],
    [piece({}, { error: null })],
    [piece({}, { usage: { prompt_tokens: '3', completion_tokens: '4', total_tokens: '7' } })],
  ])('is an answer although it holds %j', async (odd) => {
    const message = await hear([piece({ content: 'Good ' }), odd, piece({ content: 'day' }), end])
    expect(textOf(message)).toBe('Good day')
  })

  it('is an answer in one piece although it counts in texts', async () => {
    const { addModel, ai } = await testAi()
    const uniqueModelId = addModel('gpt-4o')
    const choices = [{ index: 0, message: { role: 'assistant', content: 'Good day' }, finish_reason: 'stop' }]
    const usage = { prompt_tokens: '3', completion_tokens: '4', total_tokens: '7' }
    vi.stubGlobal('fetch', async () => Response.json({ id: '1', model: 'a', created: 1, choices, usage }))
    expect((await ai.generateText({ uniqueModelId, prompt: 'Hello' })).text).toBe('Good day')
  })

  it('ends where the service says so', async () => {
    const message = await hear([
      piece({ content: 'Good day' }),
      end,
      '[DONE]',
      piece({ content: ' and more' }),
    ])
    expect(textOf(message)).toBe('Good day')
  })

  it.each<[string, (object | string)[], contentType?: string]>([
    ['one piece, though many were wanted', [{ content: 'Good day' }], 'application/json'],
    ['pieces that never say why they end', [{ content: 'Good ' }, { content: 'day' }, '[DONE]']],
    [
      'thoughts in its text',
      [{ content: '\n<th' }, { content: 'ink>\nHm.</thi' }, { content: 'nk>\n\nGood day' }, end],
    ],
  ])('is an answer in %s', async (_name, pieces, contentType) => {
    const message = { role: 'assistant', ...(pieces[0] as object) }
    const whole = JSON.stringify({ choices: [{ index: 0, message, finish_reason: 'stop' }] })
    const events = pieces.map((delta) => (typeof delta === 'string' ? delta : piece(delta)))
    const { parts } = await hear(contentType ? [whole] : events, contentType)
    const thoughts = parts.filter(({ type }) => type === 'reasoning')
    expect(thoughts).toMatchObject(pieces.length > 3 ? [{ text: 'Hm.' }] : [])
    expect(parts.at(-1)).toMatchObject({ type: 'text', text: 'Good day' })
  })

  it('is an answer although its pieces are called JSON', async () => {
    const events = [piece({ content: 'Good day' }), end].map((data) => `data: ${data}\n\n`)
    expect(textOf(await hear(events, 'application/json'))).toBe('Good day')
  })

  it('may be a call of a tool, though it came in one piece', async () => {
    const { addModel, answer, server } = await testAi()
    const tool_calls = [
      { id: 'a', type: 'function', function: { name: 'weather', arguments: '{"city":"Lyon"}' } },
    ]
    const messages = [{ content: null, tool_calls }, { content: 'It is sunny.' }]
    server.serve('/v1/chat/completions', () => ({
      choices: [{ index: 0, message: { role: 'assistant', ...messages.shift() }, finish_reason: 'stop' }],
    }))
    const message = await answer(addModel('gpt-4o'), { callOverrides: { tools: { weather } } })
    expect(message.parts).toContainEqual(expect.objectContaining({ output: 'Sun over Lyon' }))
    expect(textOf(message)).toBe('It is sunny.')
  })

  it('may name the pages on which it rests', async () => {
    const { addService, answer, server } = await testAi()
    const sources = [
      { url: 'https://a.example/', title: 'A' },
      { url: 'https://b.example/', title: 'B' },
    ]
    server.next({ text: 'Yes [2]', sources })
    const { parts } = await answer(addService('perplexity', 'sonar-pro'))
    expect(parts.slice(-2)).toMatchObject(sources.map((source) => ({ type: 'source-url', ...source })))
  })

  it.each([
    [['Out of credit'], 'text/event-stream', 'Out of credit'],
    [['{"error":{"message":"Out of credit"}}'], 'application/json', 'Out of credit'],
    [['{"code":1113,"msg":"Out of credit"}'], 'application/json', 'Out of credit'],
    [['<!doctype html><title>Welcome to our hotel</title>'], 'text/html', 'answered with a web page'],
  ])('is told to the user when it is no answer at all: %j', async (events, contentType, expected) => {
    await expect(hear(events, contentType)).rejects.toMatchObject({
      message: expect.stringContaining(expected) as string,
    })
  })
})

describe('what a request carries', () => {
  it('has a temperature only for models that take one', async () => {
    const { addModel, answer, server } = await testAi()
    const { id: assistantId } = assistantDataService.create({
      name: 'Ann',
      prompt: 'You are {{model_name}}.',
      settings: { ...DEFAULT_ASSISTANT_SETTINGS, enableTemperature: true, temperature: 0.5 },
    })
    await answer(addModel('gpt-4o', { provider: { providerId: 'a' } }), { assistantId })
    await answer(addModel('o3', { provider: { providerId: 'b' } }), { assistantId })
    const [first, second] = server.requests.map((request) => request.body as Record<string, unknown>)
    expect(first).toMatchObject({ temperature: 0.5, messages: [{ content: 'You are GPT-4o.' }, {}] })
    expect(second).not.toHaveProperty('temperature')
  })

  it.each([
    ['openai-compatible', 'gpt-5-mini', { max_completion_tokens: 900 }],
    ['newapi', 'o3-mini', { max_completion_tokens: 900 }],
    ['openai-compatible', 'gpt-4o', { max_tokens: 900, temperature: 0.2, top_p: 0.9 }],
  ])('limits an answer over %s as %s wants it', async (family, modelId, expected) => {
    const { addModel, ai, server } = await testAi()
    const callOverrides = { maxOutputTokens: 900, temperature: 0.2, topP: 0.9 }
    await ai.generateText({ uniqueModelId: addModel(modelId, { family }), prompt: 'Hello', callOverrides })
    const { model: _, messages: __, ...settings } = server.requests[0]!.body as Record<string, unknown>
    expect(settings).toEqual(expected)
  })

  it('has the parameters that the user wrote down, wherever the SDK would lose them', async () => {
    const { addModel, answer, server } = await testAi()
    const { id: assistantId } = assistantDataService.create({
      name: 'Ann',
      settings: {
        ...DEFAULT_ASSISTANT_SETTINGS,
        customParameters: [
          { name: 'top_p', type: 'number', value: 0.3 },
          { name: 'safety_identifier', type: 'string', value: 'me' },
          { name: 'special', type: 'json', value: '{"depth": 2}' },
        ],
      },
    })
    for (const { modelId, ...dialect } of DIALECTS.filter(({ family }) => family !== 'google')) {
      await answer(addModel(modelId, dialect), { assistantId })
      const body = JSON.stringify(server.requests.at(-1)!.body)
      expect(body).toContain('"special":{"depth":2}')
      if (modelId !== 'gpt-5') expect(body).toContain('"top_p":0.3')
    }
  })

  it('is sent once more under the same name when the proxy gave up waiting', async () => {
    vi.stubEnv('QUOR_PROXY_HOST', '127.0.0.1')
    onTestFinished(() => void vi.unstubAllEnvs())
    const { addModel, answer, server } = await testAi()
    const model = addModel('gpt-4o', {
      family: 'zentriin',
      provider: { providerId: 'my-quor', presetProviderId: 'zentriin' },
    })
    server.next({ refuse: { status: 524 } }, 'Here I am.')
    expect(textOf(await answer(model))).toBe('Here I am.')
    const [first, second, ...more] = server.requests.map(({ headers }) => headers['idempotency-key'])
    expect(first).toBeTruthy()
    expect([second, more]).toEqual([first, []])
  })
})

describe('tools', () => {
  it('wait for consent, and run once it is there', async () => {
    const { addModel, answer, server } = await testAi()
    const model = addModel('gpt-4o')
    let runs = 0
    const pay = tool({
      inputSchema: z.object({ amount: z.number() }),
      needsApproval: true,
      execute: ({ amount }) => `paid ${amount} (${(runs += 1)})`,
    })
    const request = { callOverrides: { tools: { pay } } }
    server.next({ toolCalls: [{ name: 'pay', input: { amount: 3 } }] })
    const question = userMessage('Pay!')
    const asked = await answer(model, { ...request, messages: [question] })
    const call = asked.parts.at(-1) as ToolPart
    expect(call.state).toBe('approval-requested')
    expect(runs).toBe(0)

    const { id } = call.approval!
    const decided = { ...call, state: 'approval-responded', approval: { id, approved: true } } as MessagePart
    const anchor: ChatMessage = { ...asked, id: 'answer-1', parts: [...asked.parts.slice(0, -1), decided] }
    server.next('It is paid.')
    const done = await answer(model, { ...request, messages: [question, anchor], messageId: 'answer-1' })
    expect(done.id).toBe('answer-1')
    expect(done.parts).toContainEqual(
      expect.objectContaining({ toolCallId: call.toolCallId, output: 'paid 3 (1)' }),
    )
    expect(textOf(done)).toBe('It is paid.')
  })

  it.each([{ town: 'Lyon' }, '{"city": "Lyon",}'])(
    'get their arguments put right by the model',
    async (input) => {
      const { addModel, answer, server } = await testAi()
      server.next({ toolCalls: [{ name: 'weather', input }] }, '{"city": "Lyon"}', 'It is sunny.')
      const message = await answer(addModel('gpt-4o'), { callOverrides: { tools: { weather } } })
      expect(message.parts).toContainEqual(expect.objectContaining({ output: 'Sun over Lyon' }))
      expect((await statistics()).totals.requestCount).toBe(3)
    },
  )

  it.each<[string, Answer]>([
    ['connection', { breakOff: { after: 0, by: 'end' } }],
    ['connection', { breakOff: { after: 1, by: 'end' } }],
    ['limit of the answer', { finish: 'length' }],
  ])('do not run when the %s has cut off their arguments', async (_, ending) => {
    const { addModel, answer, server } = await testAi()
    const execute = vi.fn(() => 'Sun')
    server.next({ toolCalls: [{ name: 'weather', input: { city: 'Lyon' } }], ...ending }, '{"city": "Ly"}')
    const turn = answer(addModel('gpt-4o'), {
      callOverrides: { tools: { weather: { ...weather, execute } } },
    })
    await (ending.breakOff ? expect(turn).rejects.toThrow('without a finish') : turn)
    expect(execute).not.toHaveBeenCalled()
    expect(server.requests).toHaveLength(1)
  })

  it('end a turn that would go on for ever', async () => {
    const { addModel, answer, server } = await testAi()
    const { id: assistantId } = assistantDataService.create({
      name: 'Ann',
      settings: { ...DEFAULT_ASSISTANT_SETTINGS, maxToolCalls: 3 },
    })
    server.reply = { toolCalls: [{ name: 'weather', input: { city: 'Lyon' } }] }
    const turn = answer(addModel('gpt-4o'), { assistantId, callOverrides: { tools: { weather } } })
    await expect(turn).rejects.toMatchObject({ i18nKey: 'tool_call_limit_reached' })
    expect(server.requests).toHaveLength(3)
  })

  it('let a turn end early when the user has said something', async () => {
    const { addModel, answer, server } = await testAi()
    server.reply = { toolCalls: [{ name: 'weather', input: { city: 'Lyon' } }] }
    const message = await answer(addModel('gpt-4o'), {
      callOverrides: { tools: { weather } },
      hasPendingSteer: () => server.requests.length === 2,
    })
    expect(message.parts.filter(({ type }) => type === 'tool-weather')).toHaveLength(2)
  })
})

describe('an abort', () => {
  it.each(['a slow answer', 'a silent server', 'a tool that does not listen'])(
    'ends %s without waiting for it',
    async (what) => {
      const { ai, addModel, server } = await testAi()
      const forever = new Promise<void>(() => {})
      const signals: (AbortSignal | undefined)[] = []
      const tools: ToolSet = {
        wait: tool({
          inputSchema: z.object({}),
          execute: async (_, { abortSignal }) => {
            signals.push(abortSignal)
            await forever
          },
        }),
      }
      if (what === 'a slow answer') server.next({ text: 'One two three', hold: { after: 2, until: forever } })
      else if (what === 'a silent server') server.next({ silent: true })
      else server.next({ toolCalls: [{ name: 'wait', input: {} }] })

      const ending = new AbortController()
      const stream = await ai.streamText({
        uniqueModelId: addModel('gpt-4o'),
        messages: [userMessage('Hello')],
        callOverrides: { tools },
        requestOptions: { signal: ending.signal },
      })
      const types: string[] = []
      const isUnderWay = () => {
        if (what === 'a slow answer') return types.includes('text-delta')
        return what === 'a silent server' ? server.requests.length > 0 : signals.length > 0
      }
      void vi.waitUntil(isUnderWay).then(() => ending.abort('user-requested'))
      for await (const { type } of stream) types.push(type)
      expect(types[0]).toBe('start')
      expect(types).not.toContain('finish')
      if (what.startsWith('a tool')) expect(signals[0]?.aborted).toBe(true)
    },
  )
})

it.each([
  ['onFinish', 'is complete'],
  ['onError', 'breaks off'],
  ['onAbort', 'is aborted'],
  ['onAbort', 'is left by its reader'],
] as const)('calls %s once when an answer %s', async (hook, how) => {
  const { ai, addModel, server } = await testAi()
  const heard: string[] = []
  const hear = (name: string) => () => void heard.push(name)
  const hooks = { onFinish: hear('onFinish'), onError: hear('onError'), onAbort: hear('onAbort') }
  const text = ['One ', 'two ', 'three']
  if (how === 'is complete') server.next({ text })
  else if (how === 'breaks off') server.next({ text, breakOff: { after: 1, by: 'close' } })
  else server.next({ text, hold: { after: 1, until: new Promise(() => {}) } })
  const ending = new AbortController()
  const stream = await ai.streamText(
    {
      uniqueModelId: addModel('gpt-4o'),
      messages: [userMessage('Count!')],
      requestOptions: { signal: ending.signal },
    },
    [{ name: 'listener', contributeHooks: () => hooks }],
  )
  const read = async () => {
    for await (const { type } of stream) {
      if (type !== 'text-delta') continue
      if (how === 'is aborted') ending.abort()
      if (how === 'is left by its reader') break
    }
  }
  await read().catch(() => undefined)
  await vi.waitFor(() => {
    expect(heard).toEqual([hook])
    expect(server.requests[0]!.isCutOff).toBe(hook !== 'onFinish')
  })
  await delay(20)
  expect(heard).toEqual([hook])
})

describe('a failure', () => {
  const KEY = 'a/key+that-nobody=may-see'

  it('of the key says so, without the key', async () => {
    const { app, addModel, server } = await testAi()
    loggerService.open({ folder: app.folder, level: 'silly', consoleLevel: 'none' })
    const uniqueModelId = addModel('gpt-4o') as never
    const inAddress = encodeURIComponent(KEY)
    const message = `Incorrect API key provided: ${KEY}. Find yours at http://localhost/keys/${inAddress}`
    server.reply = { refuse: { status: 401, message, headers: { 'set-cookie': 'session=1' } } }
    const check = aiHandlers['ai.provider.model.check']({ uniqueModelId, apiKey: KEY }, { senderId: null })
    const error = (await Promise.resolve(check).catch((failure: unknown) => failure)) as IpcError
    expect(error.code).toBe('AI_REQUEST_FAILED' satisfies typeof AI_REQUEST_FAILED)
    expect(error.data).toMatchObject({ name: 'AI_APICallError', statusCode: 401, isRetryable: false })
    expect(error.message).toContain('Incorrect API key provided')
    expect(decodeURIComponent(JSON.stringify([error, error.stack]))).not.toContain(KEY)
    expect(JSON.stringify(error)).not.toMatch(/session=1|"hi"/)
    expect(server.requests[0]!.headers['authorization']).toBe(`Bearer ${KEY}`)
    loggerService.finish()
    const log = globSync(join(app.folder, '*.log'))
      .map((file) => readFileSync(file, 'utf8'))
      .join('')
    expect(log).toContain('ai.provider.model.check failed')
    expect(decodeURIComponent(log)).not.toContain(KEY)
  })

  it('of a service that has lost its key names what is missing', async () => {
    const { answer, addModel, server } = await testAi()
    server.reply = { refuse: { status: 401 } }
    const model = addModel('gpt-4o', { provider: { providerId: 'restored', apiKeys: [] } })
    await expect(answer(model)).rejects.toMatchObject({ kind: 'provider_key_missing' })
  })

  it('of a service that is turned off comes before it hears anything, but it can be tried out', async () => {
    const { ai, answer, addModel, server } = await testAi()
    const uniqueModelId = addModel('gpt-4o', { provider: { providerId: 'mine' } })
    providerService.update('mine', { isEnabled: false })
    await expect(answer(uniqueModelId)).rejects.toMatchObject({ kind: 'provider_disabled' })
    expect(server.requests).toEqual([])
    await ai.checkModel({ uniqueModelId })
    expect(server.requests).toHaveLength(1)
  })

  it('tells the reason also where a service puts it elsewhere', async () => {
    const { answer, addModel, server } = await testAi()
    server.serve('/v1/chat/completions', { code: 30001, message: 'Your balance is insufficient' }, 403)
    await expect(answer(addModel('gpt-4o'))).rejects.toMatchObject({
      message: 'Your balance is insufficient',
    })
  })

  it.each(['error', 'close', 'event', 'character'] as const)(
    'comes after all that was said: %s',
    async (by) => {
      const { ai, addModel, server } = await testAi()
      server.next({ text: ['Grüße ', 'aus ', 'Köln'], breakOff: { after: 2, by } })
      const stream = await ai.streamText({
        uniqueModelId: addModel('gpt-4o'),
        messages: [userMessage('Hello')],
        requestOptions: { signal: new AbortController().signal },
      })
      let text = ''
      const read = async () => {
        for await (const chunk of stream) if (chunk.type === 'text-delta') text += chunk.delta
      }
      await expect(read()).rejects.toThrow()
      expect(text).toBe('Grüße aus ')
    },
  )

  it('of a server that says nothing comes when the time is up', async () => {
    const { ai, addModel, server } = await testAi()
    server.next({ silent: true })
    const check = ai.checkModel({ uniqueModelId: addModel('gpt-4o'), timeout: 200 })
    await expect(check).rejects.toThrow('Check model timeout')
  })

  it('is not said of a model whose question waits for the pause before it', async () => {
    const { ai, addModel, server } = await testAi()
    vi.spyOn(copilotService, 'getToken').mockResolvedValue({ token: 'token' })
    const endpointConfigs = { 'openai-chat-completions': { baseUrl: `${server.url}/v1` } }
    const provider = { providerId: 'copilot', providerSettings: { rateLimit: 2 }, endpointConfigs }
    const uniqueModelId = addModel('gpt-4o', { provider })
    const check = () => ai.checkModel({ uniqueModelId, timeout: 1500 })
    await Promise.all([check(), check()])
    expect(server.requests).toHaveLength(2)
  })

  it('names the key that was refused, where there are several', async () => {
    const { addModel, ai } = await testAi({ keys: ['right-key'] })
    const apiKeys = [
      { id: '1', key: 'wrong-key', label: 'Work', isEnabled: true },
      { id: '2', key: 'right-key', label: 'Home', isEnabled: true },
    ]
    const several = addModel('gpt-4o', { provider: { providerId: 'several', apiKeys } })
    const embedding = addModel('text-embedding-3-small', { provider: { providerId: 'embeds', apiKeys } })
    const only = addModel('gpt-4o', { provider: { providerId: 'one', apiKeys: apiKeys.slice(0, 1) } })
    await expect(ai.generateText({ uniqueModelId: several, prompt: 'Hi' })).rejects.toThrow(/^Work: /)
    await expect(ai.embedMany({ uniqueModelId: embedding, values: ['a'] })).rejects.toThrow(/^Work: /)
    await expect(ai.generateText({ uniqueModelId: only, prompt: 'Hi' })).rejects.toThrow(/^(?!Work)/)
  })

  it('that may pass tells the chat when the service is asked again, until it answers or the person stops', async () => {
    const { app, addModel, answer, server } = await testAi()
    const model = addModel('gpt-4o')
    const readNotice = () => app.get('CacheService').getShared('topic.api_retry.topic-1')
    const busy: Answer = {
      refuse: { status: 429, message: 'Too many, key-of-the-test', headers: { 'retry-after-ms': '300' } },
    }
    server.next(busy, busy, 'Hello')
    const answered = answer(model, { chatId: 'topic-1' })
    for (const attempt of [1, 2]) {
      await vi.waitFor(() =>
        expect(readNotice()).toMatchObject({ attempt, maxRetries: 2, retryDelayMs: 300, errorStatus: 429 }),
      )
    }
    expect(readNotice()!.errorCategory).not.toContain('key-of-the-test')
    expect(textOf(await answered)).toBe('Hello')
    expect(readNotice()).toBeUndefined()

    server.next({ refuse: { status: 503, headers: { 'retry-after': '30' } } })
    const stopping = new AbortController()
    const stopped = answer(model, { chatId: 'topic-1', requestOptions: { signal: stopping.signal } })
    await vi.waitFor(() => expect(readNotice()).toMatchObject({ attempt: 1, retryDelayMs: 30_000 }))
    stopping.abort()
    await stopped
    expect(readNotice()).toBeUndefined()
  })

  it('is reported by a check at once, without further tries', async () => {
    const { ai, addModel, server } = await testAi()
    server.next({ refuse: { status: 503 } })
    await expect(ai.checkModel({ uniqueModelId: addModel('gpt-4o') })).rejects.toThrow()
    expect(server.requests).toHaveLength(1)
  })
})

it('prices every call and shows it in its message', async () => {
  const { addModel, answer, server } = await testAi()
  const model = addModel('gpt-4o', {
    pricing: {
      input: { perMillionTokens: 1000, currency: 'USD' },
      output: { perMillionTokens: 2000, currency: 'USD' },
    },
  })
  const { id: topicId } = topicService.create({ name: 'Talk' })
  const { placeholders } = messageService.createUserMessageWithPlaceholders({
    topicId,
    userMessage: { mode: 'new', data: { parts: [{ type: 'text', text: 'Hi' }] } },
    placeholders: [{ role: 'assistant', status: 'pending', data: { parts: [] } }],
  })
  const messageId = placeholders[0]!.id
  const usage = { inputTokens: 100, outputTokens: 50 }
  server.next({ toolCalls: [{ name: 'weather', input: { city: 'Lyon' } }], usage }, { text: 'Sunny.', usage })
  await answer(model, { messageId, callOverrides: { tools: { weather } } })

  const { totals, buckets } = await statistics()
  expect(totals).toMatchObject({ costCurrency: 'USD', requestCount: 2, totalTokens: 300 })
  expect(totals.totalCost).toBeCloseTo(0.4)
  expect(buckets).toMatchObject([{ providerName: 'Mine', apiKeyId: 'key-id', apiKeyMasked: '****' }])
  const { stats } = messageService.getById(messageId)
  expect(stats).toMatchObject({ inputTokens: 200, outputTokens: 100, requestCount: 2 })
  expect(stats!.costs).toMatchObject([{ currency: 'USD', amount: expect.closeTo(0.4) as number }])
})

const statistics = (): Promise<UsageStatistics> =>
  aiUsageRecordService.stats({ groupBy: 'apiKey', metric: 'totalCost', limit: 5 })

const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

it.each(['claude-sonnet-5', 'gpt-5.3-codex', 'gpt-5.4'])(
  'shows a picture to %s at Copilot',
  async (modelId) => {
    vi.spyOn(copilotService, 'getToken').mockResolvedValue({ token: 'token' })
    // Copilot's addresses name no version.
    const { addService, answer, server } = await testAi({ anyAddress: true })
    const uniqueModelId = addService('copilot', modelId)
    const question = userMessage('What is this?')
    question.parts.push({ type: 'file', mediaType: 'image/png', url: `data:image/png;base64,${DOT}` })
    expect(textOf(await answer(uniqueModelId, { messages: [question] }))).toContain('What is this?')
    expect(JSON.stringify(server.requests.at(-1)!.body)).toContain(DOT)
  },
)

it.each([
  ['anthropic', 'claude-opus-5-5'],
  ['openai', 'gpt-5.5'],
  ['gemini', 'gemini-3-pro'],
  ['gemini', 'gemini-2.5-pro'],
  ['grok', 'grok-4.6'],
])('searches the web at %s with %s, where nobody else can', async (service, modelId) => {
  const { addService, answer, server } = await testAi()
  const settings = { ...DEFAULT_ASSISTANT_SETTINGS, enableWebSearch: true }
  const { id: assistantId } = assistantDataService.create({ name: 'Ann', settings })
  const source = { url: 'https://weather.example/', title: 'Weather' }
  server.next({ text: 'Sunny.', sources: [source] })
  const { parts } = await answer(addService(service, modelId), { assistantId })
  expect(parts).toContainEqual(expect.objectContaining({ type: 'source-url', ...source }))
})

describe('other models', () => {
  it('embed and rank, are checked by what they do, and are counted', async () => {
    const { ai, addModel } = await testAi()
    const embedding = addModel('text-embedding-3-small', { provider: { providerId: 'a' } })
    const ranking = addModel('bge-reranker-v2-m3', { provider: { providerId: 'b' } })
    const { embeddings } = await ai.embedMany({ uniqueModelId: embedding, values: ['one', 'two'] })
    expect(embeddings).toHaveLength(2)
    const documents = ['a cat', 'the weather of Lyon', 'a dog']
    const ranked = await ai.rerank({ uniqueModelId: ranking, query: 'weather of Lyon', documents, topN: 1 })
    expect(ranked.ranking).toMatchObject([{ originalIndex: 1 }])
    for (const uniqueModelId of [embedding, ranking]) {
      expect((await ai.checkModel({ uniqueModelId })).latency).toBeGreaterThan(0)
    }
    expect((await statistics()).totals).toMatchObject({ requestCount: 4 })
  })

  it('embed as many texts as the person has, however few a service takes at once', async () => {
    const { ai, addService } = await testAi()
    const uniqueModelId = addService('dashscope', 'text-embedding-v4')
    const values = Array.from({ length: 32 }, (_, at) => `page ${at}`)
    expect((await ai.embedMany({ uniqueModelId, values })).embeddings).toHaveLength(32)
  })

  it('embed and rank at Voyage AI, which has words of its own', async () => {
    const { ai, addService } = await testAi()
    const embedding = addService('voyageai', 'voyage-4')
    expect((await ai.embedMany({ uniqueModelId: embedding, values: ['one'] })).embeddings).toHaveLength(1)
    const question = { query: 'cat', documents: ['a dog', 'a cat'], topN: 1 }
    const { ranking } = await ai.rerank({ uniqueModelId: addService('voyageai', 'rerank-3'), ...question })
    expect(ranking).toMatchObject([{ originalIndex: 1 }])
  })

  it('can be asked before they are added, where the application itself knows what a service offers', async () => {
    const { ai, addModel, server } = await testAi()
    addModel('own', { provider: { providerId: 'minimax', presetProviderId: 'minimax' } })
    const [offered] = await ai.listModels({ providerId: 'minimax' })
    expect(server.requests).toEqual([])
    await ai.checkModel({ uniqueModelId: offered!.id })
    expect(server.requests).toHaveLength(1)
  })

  it('say in their own words why they do nothing', async () => {
    const { ai, addModel, server } = await testAi()
    const embedding = addModel('text-embedding-3-small', { provider: { providerId: 'a' } })
    const ranking = addModel('bge-reranker-v2-m3', { provider: { providerId: 'b' } })
    for (const path of ['/v1/embeddings', '/v1/rerank', '/v1/models'])
      server.serve(path, { code: 30001, message: 'No credit left', data: null })
    const refused = /^No credit left$/
    await expect(ai.embedMany({ uniqueModelId: embedding, values: ['one'] })).rejects.toThrow(refused)
    const question = { uniqueModelId: ranking, query: 'one', documents: ['one'] }
    await expect(ai.rerank(question)).rejects.toThrow(refused)
    await expect(ai.listModels({ providerId: 'a', throwOnError: true })).rejects.toThrow(refused)
  })

  it('are listed by their service', async () => {
    const { ai, addModel } = await testAi({ models: ['gpt-4o', 'brand-new'] })
    addModel('gpt-4o', { provider: { providerId: 'mine' } })
    const models = await ai.listModels({ providerId: 'mine' })
    expect(models.map((model) => model.id)).toEqual(['mine::gpt-4o', 'mine::brand-new'])
  })
})

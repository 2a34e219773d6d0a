import Anthropic from '@anthropic-ai/sdk'
import { FunctionCallingConfigMode, GoogleGenAI } from '@google/genai'
import OpenAI from 'openai'
import { expect, it, vi } from 'vitest'

import { type Service, testGateway } from '@tests/support/testGateway'

import { modelService } from '../data/model/ModelService'
import { providerService } from '../data/provider/ProviderService'

const CITY = {
  type: 'object' as const,
  properties: { city: { type: 'string' } },
  required: ['city'],
  additionalProperties: false,
}

async function runningGateway(options?: Parameters<typeof testGateway>[0]) {
  const test = await testGateway(options)
  await test.gateway.start()
  const { baseURL, apiKey } = test.address()
  const request = (path: string, body?: BodyInit, headers: HeadersInit = { 'x-api-key': apiKey }) =>
    fetch(baseURL + path, { method: body === undefined ? 'GET' : 'POST', body, headers })
  const openai = new OpenAI({ baseURL: `${baseURL}/v1`, apiKey, maxRetries: 0 })
  const anthropic = new Anthropic({ baseURL, apiKey, maxRetries: 0 })
  const google = new GoogleGenAI({ apiKey, httpOptions: { baseUrl: baseURL } })
  const messages = [{ role: 'user' as const, content: 'Hello' }]
  /** A question in every language, asked as a stream. */
  const ask = (model: string): Record<string, () => Promise<unknown>> => ({
    chat: async () => openai.chat.completions.create({ model, messages, stream: true }),
    responses: async () => openai.responses.create({ model, input: 'Hello', stream: true }),
    anthropic: async () => anthropic.messages.create({ model, max_tokens: 100, messages, stream: true }),
    google: () => google.models.generateContentStream({ model, contents: 'Hello' }),
  })
  return { ...test, request, openai, anthropic, google, messages, ask }
}

it('lists a model with colons and slashes in its name, and answers under that name in every language', async () => {
  const { addModel, openai, anthropic, google, messages } = await runningGateway()
  const model = addModel('openai-chat-completions', 'maker/name:free')
  // Neither one that the gateway has no name for nor one without an address takes anything from the others.
  for (const [providerId, modelId] of [
    ['a:b', 'one'],
    ['nowhere', 'two'],
  ] as const) {
    providerService.create({ providerId, name: 'Odd', defaultChatEndpoint: 'openai-chat-completions' })
    providerService.update(providerId, { isEnabled: true })
    modelService.create(modelService.enrichCreateItems([{ providerId, modelId }]))
  }
  expect((await openai.models.list()).data).toMatchObject([{ id: model, owned_by: 'Mine' }])

  const said = 'You said: Hello'
  const completion = await openai.chat.completions.create({ model, messages })
  expect(completion.choices[0]).toMatchObject({ finish_reason: 'stop', message: { content: said } })
  expect((await openai.responses.create({ model, input: 'Hello' })).output_text).toBe(said)
  const { content, usage } = await anthropic.messages.create({ model, max_tokens: 100, messages })
  expect([content, usage.output_tokens]).toMatchObject([[{ type: 'text', text: said }], 3])
  expect((await google.models.generateContent({ model, contents: 'Hello' })).text).toBe(said)
})

/** Where each service looks for the form of an answer, and for the tools that must be called. */
const WISHES: Record<Service, { modelId?: string; form: object; tool?: object }> = {
  'openai-chat-completions': {
    modelId: 'gpt-4o',
    form: { response_format: { type: 'json_schema', json_schema: { schema: CITY, strict: false } } },
    tool: { tool_choice: 'required' },
  },
  'openai-responses': {
    form: { text: { format: { type: 'json_schema', schema: CITY, strict: false } } },
    tool: { tool_choice: 'required' },
  },
  'anthropic-messages': {
    form: { output_config: { format: { type: 'json_schema', schema: CITY } } },
    tool: { tool_choice: { type: 'any' } },
  },
  'google-generate-content': {
    form: { generationConfig: { responseMimeType: 'application/json', responseJsonSchema: CITY } },
    tool: { toolConfig: { functionCallingConfig: { mode: 'ANY' } } },
  },
  // It can't be told which tools to call.
  'ollama-chat': { form: { format: CITY } },
}

it.each(Object.keys(WISHES) as Service[])(
  'tells %s in every language to answer with JSON, and to call a tool',
  async (service) => {
    const { addModel, openai, anthropic, google, messages, server } = await runningGateway()
    const { modelId, form, tool = {} } = WISHES[service]
    const model = addModel(service, modelId)
    const functions = [{ name: 'look', parameters: CITY }]
    const max_tokens = 100
    const wishes = [
      openai.chat.completions.create({
        model,
        messages,
        response_format: { type: 'json_schema', json_schema: { name: 'city', schema: CITY } },
      }),
      openai.responses.create({
        model,
        input: 'Hello',
        text: { format: { type: 'json_schema', name: 'city', schema: CITY } },
      }),
      anthropic.messages.create({
        model,
        max_tokens,
        messages,
        output_config: { format: { type: 'json_schema', schema: CITY } },
      }),
      google.models.generateContent({
        model,
        contents: 'Hello',
        config: { responseMimeType: 'application/json', responseJsonSchema: CITY },
      }),
    ]
    await Promise.all(wishes)
    const forced = [
      openai.chat.completions.create({
        model,
        messages,
        tools: functions.map((called) => ({ type: 'function', function: called })),
        tool_choice: 'required',
      }),
      openai.responses.create({
        model,
        input: 'Hello',
        tools: functions.map((called) => ({ type: 'function', strict: false, ...called })),
        tool_choice: 'required',
      }),
      anthropic.messages.create({
        model,
        max_tokens,
        messages,
        tools: [{ name: 'look', input_schema: CITY }],
        tool_choice: { type: 'any' },
      }),
      google.models.generateContent({
        model,
        contents: 'Hello',
        config: {
          tools: [{ functionDeclarations: [{ name: 'look', parametersJsonSchema: CITY }] }],
          toolConfig: { functionCallingConfig: { mode: FunctionCallingConfigMode.ANY } },
        },
      }),
    ]
    await Promise.all(forced)
    const bodies = server.requests.map(({ body }) => body)
    expect(bodies).toHaveLength(8)
    for (const body of bodies.slice(0, 4)) expect(body).toMatchObject(form)
    for (const body of bodies.slice(4)) expect(body).toMatchObject(tool)
  },
)

it.each(['chat', 'responses', 'anthropic', 'google'])(
  'gives the refusal of the service behind to %s as its own, not as a broken stream',
  async (client) => {
    const { addModel, ask } = await runningGateway({ keys: ['another key'] })
    await expect(ask(addModel('anthropic-messages'))[client]!()).rejects.toMatchObject({ status: 401 })
    const pasted = addModel('openai-chat-completions', undefined, 'a key…')
    await expect(ask(pasted)[client]!()).rejects.toMatchObject({ status: 401 })
    await expect(ask('nobody:knows')[client]!()).rejects.toMatchObject({ status: 404 })
  },
)

it('says that the service behind can not be reached', async () => {
  const { addModel, anthropic, messages, server } = await runningGateway()
  const model = addModel('openai-chat-completions')
  await server.stop()
  const failure = anthropic.messages.create({ model, max_tokens: 100, messages })
  await expect(failure).rejects.toMatchObject({
    status: 503,
    error: { error: { message: expect.stringMatching(/^Cannot connect to API/) } },
  })
})

it('ends a stream that fails under way with an error of its language', async () => {
  const { addModel, ask, server } = await runningGateway()
  server.reply = { text: 'One two three', breakOff: { after: 2, by: 'error' } }
  const clients = ask(addModel('openai-chat-completions'))
  for (const [client, open] of Object.entries(clients)) {
    let last: unknown
    try {
      for await (last of (await open()) as AsyncIterable<unknown>);
    } catch (error) {
      last = (error as Error).message
    }
    expect(JSON.stringify(last), client).toContain('overloaded')
  }
})

it('gives a call of a tool a name that no earlier one has', async () => {
  const { addModel, anthropic, server } = await runningGateway()
  const [id, name] = ['call_0', 'look']
  server.reply = { toolCalls: [{ id, name, input: {} }] }
  const { content } = await anthropic.messages.create({
    model: addModel('openai-chat-completions'),
    max_tokens: 100,
    tools: [{ name, input_schema: { type: 'object' } }],
    messages: [
      { role: 'user', content: 'Look' },
      { role: 'assistant', content: [{ type: 'tool_use', id, name, input: {} }] },
      { role: 'user', content: [{ type: 'tool_result', tool_use_id: id, content: 'Nothing' }] },
    ],
  })
  expect(content).toMatchObject([{ type: 'tool_use', id: expect.stringMatching(/^call_0_./), name }])
})

it('tells the model which tools an agent has found for it', async () => {
  const { addModel, anthropic, server } = await runningGateway()
  const [id, name] = ['call_0', 'ToolSearch']
  await anthropic.messages.create({
    model: addModel('openai-responses'),
    // With so little agents find out whether there is such a model.
    max_tokens: 1,
    tools: [{ name, input_schema: { type: 'object' } }],
    messages: [
      { role: 'user', content: 'Read my note' },
      { role: 'assistant', content: [{ type: 'tool_use', id, name, input: {} }] },
      {
        role: 'user',
        content: [
          {
            type: 'tool_result',
            tool_use_id: id,
            content: [{ type: 'tool_reference', tool_name: 'mcp__notes__read_note' }],
          },
        ],
      },
    ],
  })
  expect(server.requests[0]!.call!.prompt).toContain('mcp__notes__read_note')
})

it('offers the tools of a namespace, and gives their calls back as calls of that namespace', async () => {
  const { addModel, openai, server } = await runningGateway()
  const tool = { type: 'function' as const, name: 'read_note', parameters: CITY }
  const tools = ['mcp__notes', 'mcp__files'].map((name) => ({
    type: 'namespace' as const,
    name,
    description: 'Tools of a server',
    tools: [tool],
  }))
  const input: OpenAI.Responses.ResponseInput = [{ role: 'user', content: 'Read' }]
  server.next({ toolCalls: [{ name: 'mcp__files__read_note', input: {} }] })
  const model = addModel('openai-chat-completions')
  const ask = () => openai.responses.create({ model, input, tools })
  const call = (await ask()).output.find(({ type }) => type === 'function_call')!
  expect(call).toMatchObject({ namespace: 'mcp__files', name: 'read_note' })

  const { call_id } = call as OpenAI.Responses.ResponseFunctionToolCall
  input.push(call as never, { type: 'function_call_output', call_id, output: 'Milk' })
  await ask()
  expect(server.requests.map((request) => request.call!.tools)).toEqual(
    Array(2).fill(['mcp__notes__read_note', 'mcp__files__read_note']),
  )
  expect(JSON.stringify(server.requests[1]!.body)).toContain('"function":{"name":"mcp__files__read_note"')
})

it('ends the call of a client that goes away', async () => {
  const { addModel, openai, messages, server } = await runningGateway()
  const model = addModel('openai-chat-completions')
  server.next({ text: 'One two three', breakOff: { after: 1, by: 'silence' } })
  const stream = await openai.chat.completions.create({ model, messages, stream: true })
  for await (const { choices } of stream) if (choices[0]?.delta.content) break
  await vi.waitFor(() => expect(server.requests[0]!.isCutOff).toBe(true))

  server.next({ silent: true })
  const signal = AbortSignal.timeout(100)
  await expect(openai.chat.completions.create({ model, messages }, { signal })).rejects.toThrow()
  await vi.waitFor(() => expect(server.requests[1]!.isCutOff).toBe(true))
})

it('answers nothing but information without the key, whatever a browser says of itself', async () => {
  const { app, request, address } = await runningGateway()
  const { apiKey } = address()
  const strange = { origin: 'https://example.com', 'x-api-key': ' ' }
  const statusOf = async (path: string, headers: HeadersInit) =>
    (await request(path, undefined, headers)).status
  expect(await statusOf('/health', strange)).toBe(200)
  expect(await statusOf('/', strange)).toBe(200)
  for (const path of ['/v1/models', '/v1/nothing', '/anything'])
    expect(await statusOf(path, strange)).toBe(401)
  expect(await statusOf('/v1/models', { ...strange, authorization: `Bearer ${apiKey}` })).toBe(200)
  expect(await statusOf('/v1/models', { 'x-api-key': 'wrong', authorization: `Bearer ${apiKey}` })).toBe(403)
  await app.get('PreferenceService').set('feature.api_gateway.api_key', '')
  expect(await statusOf('/v1/models', { 'x-api-key': apiKey })).toBe(403)
})

it.each([
  ['/v1/messages', '', 400, { error: { type: 'invalid_request_error', message: 'Malformed request body' } }],
  [
    '/v1/chat/completions',
    '{"messages": []}',
    400,
    { error: { code: 'invalid_parameters', message: /^model: / } },
  ],
  [
    '/v1/responses',
    '{"model": "a:b", "input": [{"role": "user", "content": [{"type": "input_text"}]}]}',
    400,
    { error: { message: /^input\.0\.content\.0\.text: / } },
  ],
  ['/v1beta/models/gemini', '{"contents": []}', 400, { error: { status: 'INVALID_ARGUMENT' } }],
  ['/v1beta/nothing', '{}', 404, { error: { status: 'NOT_FOUND' } }],
  ['/v1/models?limit=-1', undefined, 422, { error: { code: 'VALIDATION_ERROR' } }],
  ['/v1/messages', new Uint8Array(65 * 1024 * 1024), 413, { error: { type: 'request_too_large' } }],
  ['/v1beta/models/%E0%A4%A:generateContent', '{}', 400, { error: { status: 'INVALID_ARGUMENT' } }],
])('says what is wrong with a request to %s', async (path, body, status, answer) => {
  const { request } = await runningGateway()
  const response = await request(path, body)
  expect(response.status).toBe(status)
  const { message, ...error } = answer.error as { message?: RegExp | string }
  const expected = message === undefined ? {} : { message: expect.stringMatching(message) }
  expect(await response.json()).toMatchObject({ error: { ...error, ...expected } })
})

it('documents its own routes, with nothing from outside', async () => {
  const { request, address } = await runningGateway()
  const { paths, servers } = await (await request('/api-docs/json?lang=de-DE', undefined, {})).json()
  expect(servers).toEqual([{ url: address().baseURL }])
  expect(Object.keys(paths)).toContain('/v1beta/models/{model}:generateContent')
  expect(Object.keys(paths).filter((path) => path.startsWith('/api-docs'))).toEqual([])

  const page = await request('/api-docs', undefined, {})
  expect(page.headers.get('content-security-policy')).toMatch(
    /^default-src 'none'; connect-src 'self' http:\/\/127/,
  )
  expect(await page.text()).not.toMatch(/https?:\/\//)
  expect((await request('/api-docs/viewer.js', undefined, {})).status).toBe(200)
})

it('says that its address is taken, and starts once it is free', async () => {
  const { app, gateway, addModel, ask } = await runningGateway()
  const running = () => app.get('CacheService').getShared('feature.api_gateway.running')
  expect(running()).toBe(true)
  await gateway.stop()
  expect(running()).toBe(false)
  const { createServer } = await import('node:http')
  const { port } = gateway.getCurrentConfig()
  const other = createServer().listen(port, '127.0.0.1')
  await expect(gateway.start()).rejects.toThrow('EADDRINUSE')
  expect(app.get('CacheService').getShared('feature.api_gateway.start_failure')).toContain(`port ${port}`)
  await new Promise((resolve) => other.close(resolve))
  await gateway.start()
  await ask(addModel('openai-chat-completions'))['chat']!()
})

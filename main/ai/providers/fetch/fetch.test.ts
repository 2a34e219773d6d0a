import { createHmac } from 'node:crypto'

import { createOpenAI } from '@ai-sdk/openai'
import { startModelServer } from '@tests/modelServer'
import { generateText, streamText } from 'ai'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'

import { appendDashScopeWebExtractor, stripArkUnsupportedIncludes } from './bodyRewrites'
import { buildCodexFetch, coerceCodexRequestBody } from './codex'
import {
  customFetch,
  installProviderUserAgentInterceptor,
  PROVIDER_USER_AGENT_HEADER,
  resolveUserAgent,
} from './customFetch'
import { buildGrokCliFetch, rewriteGrokCliResponsesBody } from './grokCli'
import { pauseWatcher, buildCopilotFetch } from './copilot'
import { createQuorHardenedFetch } from './quor'
import { refuseFailures } from './refusals'
import { type AuthenticatedFetch, serveSignIns } from './signIn'
import { generateSignature, SignatureClient, zentriAiFetch } from './signature'

let server: Awaited<ReturnType<typeof startModelServer>>
beforeAll(async () => {
  server = await startModelServer({ anyAddress: true })
})
beforeEach(() => server.reset())
afterEach(() => vi.unstubAllEnvs())
afterAll(() => server.stop())

const chat = { model: 'm', messages: [{ role: 'user', content: 'Hi' }] }
const post = (body: unknown = chat, headers: Record<string, string> = {}): RequestInit => ({
  method: 'POST',
  headers,
  body: JSON.stringify(body),
})
const chatUrl = () => `${server.url}/v1/chat/completions`

describe('signed requests', () => {
  const expected = (secret: string, ...fields: string[]) =>
    createHmac('sha256', secret).update(fields.join('\n')).digest('hex')

  it('need the secret of the service, and carry a signature that it can recompute', async () => {
    await expect(zentriAiFetch(chatUrl(), post())).rejects.toThrow('ZentriAI is not configured')
    expect(server.requests).toHaveLength(0)

    vi.stubEnv('ZENTRIAI_CLIENT_SECRET', 'secret')
    const start = Math.floor(Date.now() / 1000)
    await zentriAiFetch(chatUrl(), post(chat, { 'X-Title': 'mine' }))
    const { headers, body } = server.requests[0]!
    const time = headers['x-timestamp']!
    expect(Number(time)).toBeGreaterThanOrEqual(start)
    expect(Number(time)).toBeLessThanOrEqual(Date.now() / 1000)
    expect(headers).toMatchObject({
      'x-client-id': 'zentri-studio',
      'x-title': 'mine',
      'x-signature': expected(
        'secret',
        'POST',
        '/chat/completions',
        '',
        'zentri-studio',
        time,
        JSON.stringify(body),
      ),
    })
    expect(generateSignature({ method: 'get', path: '/' })['X-Client-ID']).toBe('zentri-studio')
  })

  it.each([
    [undefined, ''],
    [{}, '{}'],
    [{ a: 1 }, '{"a":1}'],
    ['text', 'text'],
  ])('sign the body %j as %j', (body, text) => {
    const headers = new SignatureClient('me', 'key').generateSignature({
      method: 'post',
      path: '/p',
      query: 'q=1',
      body,
    })
    expect(headers['X-Signature']).toBe(
      expected('key', 'POST', '/p', 'q=1', 'me', headers['X-Timestamp']!, text),
    )
  })
})

describe("Quor's proxy", () => {
  const fetchQuor = createQuorHardenedFetch(customFetch)
  const ids = () => server.requests.map(({ headers }) => headers['idempotency-key'])

  it.each([
    [524, 2, 200],
    [499, 2, 200],
    [500, 1, 500],
  ])('answering %i is asked %i time(s)', async (status, times, final) => {
    server.next({ refuse: { status } }, 'At last')
    const response = await fetchQuor(chatUrl(), post())
    expect(response.status).toBe(final)
    expect(ids()).toHaveLength(times)
    expect(new Set(ids()).size).toBe(1)
    expect(ids()[0]).toBe(server.requests[0]!.headers['x-client-request-id'])
  })

  it('is asked once more when the connection breaks, unless nobody waits any longer', async () => {
    const lost = new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'ECONNRESET' }) })
    const send = vi.fn<typeof fetch>().mockRejectedValue(lost)
    const fetchBroken = createQuorHardenedFetch(send)
    await expect(fetchBroken(chatUrl(), post())).rejects.toBe(lost)
    expect(send).toHaveBeenCalledTimes(2)
    await expect(fetchBroken(chatUrl(), { ...post(), signal: AbortSignal.abort() })).rejects.toBe(lost)
    expect(send).toHaveBeenCalledTimes(3)
  })
})

it('leaves Copilot the pause between two requests that the user has set', async () => {
  const send = buildCopilotFetch(0.2)
  const started = performance.now()
  const heard: boolean[] = []
  const second = () => send(chatUrl(), post()).finally(() => expect(heard).toEqual([true, false]))
  await Promise.all([send(chatUrl(), post()), pauseWatcher.run((isWaiting) => heard.push(isWaiting), second)])
  expect(performance.now() - started).toBeGreaterThanOrEqual(199)
  const nobodyWaits = buildCopilotFetch(60)(chatUrl(), { ...post(), signal: AbortSignal.timeout(10) })
  await expect(nobodyWaits).rejects.toThrow()
  expect(server.requests).toHaveLength(2)
})

describe('requests', () => {
  it('follow a service on its own host with method and keys, and nowhere else', async () => {
    await using other = await startModelServer()
    const passOn = (location: string) => server.next({ refuse: { status: 302, headers: { location } } })
    const ask = () => customFetch(chatUrl(), post(chat, { 'x-api-key': 'key-1' }))

    passOn('/moved/v1/chat/completions')
    expect((await ask()).status).toBe(200)
    expect(server.requests[1]).toMatchObject({
      method: 'POST',
      path: '/moved/v1/chat/completions',
      headers: { 'x-api-key': 'key-1' },
    })

    passOn(other.url.replace('127.0.0.1', 'localhost'))
    await expect(ask()).rejects.toThrow('passes requests on to localhost')
    expect(other.requests).toHaveLength(0)
  })

  it.each<[answer: object | string, reason?: string]>([
    [{ error: { code: 400, message: 'No credit' }, id: 'request-1', data: [] }, 'No credit'],
    [{ error: 'bad_request', message: 'No credit' }, 'No credit'],
    [{ detail: [{ msg: 'No credit' }] }, 'No credit'],
    ['No credit', 'No credit'],
    [{ data: [], message: 'success' }],
    [{ task_id: '1', message: 'Submitted' }],
    [{ id: '1', status: 'failed', error: 'No fox' }],
    [{ error: null, data: [{ url: 'https://a.example/fox.png' }] }],
    ['{"data": [{"b64'],
  ])('take %j for what it is', async (answer, reason) => {
    const text = typeof answer === 'string' ? answer : JSON.stringify(answer)
    server.serve('/v1/images/generations', Buffer.from(text))
    const asked = refuseFailures(customFetch)(`${server.url}/v1/images/generations`, post())
    if (reason) await expect(asked).rejects.toThrow(new Error(reason))
    else expect(await (await asked).text()).toBe(text)
  })

  it('log in where the address says how, unless there is a key', async () => {
    const url = chatUrl().replace('//', '//anna:p%40ss@')
    await customFetch(url, post())
    await customFetch(url, post(chat, { authorization: 'Bearer key' }))
    const login = `Basic ${Buffer.from('anna:p@ss').toString('base64')}`
    expect(server.requests.map(({ headers }) => headers['authorization'])).toEqual([login, 'Bearer key'])
  })

  it('leave with the User-Agent that they want', async () => {
    const remove = installProviderUserAgentInterceptor()
    await customFetch(chatUrl(), post(chat, { 'user-agent': 'sdk', [PROVIDER_USER_AGENT_HEADER]: 'mine/1' }))
    await customFetch(chatUrl(), post(chat, { 'user-agent': 'sdk' }))
    remove()
    const [wanted, usual] = server.requests.map(({ headers }) => headers)
    expect(wanted?.['user-agent']).toBe('mine/1')
    expect(wanted).not.toHaveProperty(PROVIDER_USER_AGENT_HEADER)
    expect(usual?.['user-agent']).toBe('sdk')
    expect(
      resolveUserAgent([
        ['User-Agent', 'a'],
        ['user-agent', 'b'],
      ]),
    ).toBe('b')
  })
})

describe('sign-ins', () => {
  const signedIn: AuthenticatedFetch = async (providerId, buildRequest, send) => {
    const ask = (accessToken: string) => {
      const { input, init } = buildRequest({ accessToken, accountId: providerId })
      return send(input, init)
    }
    const first = await ask('old')
    return first.status === 401 ? ask('new') : first
  }

  it('are asked for before anything is sent', async () => {
    await expect(buildCodexFetch()(chatUrl(), post())).rejects.toThrow('Not signed in to OpenAI Codex')
    await expect(buildGrokCliFetch()(chatUrl(), post())).rejects.toThrow('Not signed in to Grok CLI')
    expect(server.requests).toHaveLength(0)
  })

  it('put their token in the place of the key, and a fresh one after a refusal', async () => {
    const end = serveSignIns(signedIn)
    server.next({ refuse: { status: 401 } })
    const request = { model: 'xai/Grok-4', input: 'Hi', max_output_tokens: 100, reasoning: { effort: 'low' } }
    await buildCodexFetch()(
      `${server.url}/v1/responses`,
      post(request, { authorization: 'Bearer placeholder' }),
    )
    await buildGrokCliFetch()(`${server.url}/v1/responses`, post(request))
    end()

    const [refused, codex, grok] = server.requests
    expect([refused, codex].map((sent) => sent?.headers['authorization'])).toEqual([
      'Bearer old',
      'Bearer new',
    ])
    expect(codex?.headers).toMatchObject({
      'chatgpt-account-id': 'openai-codex',
      originator: 'zentri-studio',
    })
    expect(codex?.body).toEqual({
      model: 'xai/Grok-4',
      input: 'Hi',
      instructions: 'You are a helpful assistant.',
      stream: true,
      reasoning: { effort: 'low' },
      store: false,
      include: ['reasoning.encrypted_content'],
    })
    expect(grok?.headers).toMatchObject({
      'x-xai-token-auth': 'xai-grok-cli',
      'x-grok-model-override': 'grok-4',
    })
    expect(grok?.body).toEqual({ model: 'xai/Grok-4', input: 'Hi', max_output_tokens: 100 })
  })
})

it('ask the sign-in of ChatGPT as it wants, and get the answer in one piece where they want that', async () => {
  onTestFinished(
    serveSignIns((_id, build, send) => {
      const { input, init } = build({ accessToken: 'token' })
      return send(input, init)
    }),
  )
  const settings = { baseURL: `${server.url}/backend-api/codex`, apiKey: 'x', fetch: buildCodexFetch() }
  const model = createOpenAI(settings).responses('gpt-5')
  const ask = () => generateText({ model, instructions: 'Be brief', prompt: 'Hello', maxRetries: 0 })
  server.next({ text: 'Good day', reasoning: 'Let me see.' }, { breakOff: { by: 'error' } })
  expect(await ask()).toMatchObject({
    text: 'Good day',
    usage: { outputTokens: expect.any(Number) as number },
  })
  await expect(ask()).rejects.toThrow()
  server.next('Good night')
  const { text } = streamText({ model, prompt: 'Hello' })
  expect(await text).toBe('Good night')
})

describe('bodies', () => {
  const tools = (...types: string[]) => ({ tools: types.map((type) => ({ type })) })
  it.each([
    [
      'Codex',
      coerceCodexRequestBody,
      {
        include: ['x', 'x'],
        max_output_tokens: 9,
        input: [
          { role: 'developer', content: 'Be kind' },
          { role: 'system', content: [{ type: 'input_text', text: 'Be brief' }] },
          { role: 'user', content: 'Hi' },
          { role: 'developer', content: 'Hurry' },
        ],
      },
      {
        instructions: 'Be kind\n\nBe brief',
        input: [
          { role: 'user', content: 'Hi' },
          { role: 'developer', content: 'Hurry' },
        ],
        store: false,
        stream: true,
        include: ['x', 'reasoning.encrypted_content'],
      },
    ],
    [
      'DashScope',
      appendDashScopeWebExtractor,
      tools('web_search'),
      { ...tools('web_search', 'web_extractor'), enable_thinking: true },
    ],
    ['DashScope', appendDashScopeWebExtractor, tools('web_search', 'web_extractor'), undefined],
    ['Ark', stripArkUnsupportedIncludes, { include: ['reasoning.encrypted_content'], a: 1 }, { a: 1 }],
    ['Ark', stripArkUnsupportedIncludes, { include: ['other'] }, undefined],
  ])('are rewritten for %s', (_name, rewrite, body, expected) => {
    expect(JSON.parse(rewrite(JSON.stringify(body)) as string)).toEqual(expected ?? body)
    for (const odd of ['{"half', '[1]', undefined]) expect(rewrite(odd)).toBe(odd)
  })

  it('lose the system messages that Grok CLI refuses', () => {
    const user = { role: 'user', content: 'Hi' }
    const system = { role: 'system', content: [{ type: 'input_text', text: ' Be ' }, { text: 'brief ' }] }
    const rewritten = rewriteGrokCliResponsesBody({
      input: [system, { type: 'reasoning' }, { role: 'assistant', content: '' }, user, 'odd'],
      instructions: 'Be kind',
      response_format: { type: 'json' },
      include: ['reasoning.encrypted_content'],
      prompt_cache_retention: '24h',
    })
    expect(rewritten).toEqual({
      input: [user, 'odd'],
      instructions: 'Be kind\n\nBe brief',
      text: { format: { type: 'json' } },
    })
  })
})

import { createCipheriv, randomBytes } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'

import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'

import { desktop } from '@runtime'

import { loggerService } from '@main/core/logger'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { providerService } from '@main/data/provider/ProviderService'
import type { OAuthDeepLinkResult } from '@shared/ipc/oauth'
import { type OAuthServer, startOAuthServer } from '@tests/support/oauthServer'
import { freePort } from '@tests/support/freePort'
import { testApp } from '@tests/support/testApp'

import { getAccountPages, readSignInAnswer } from './accountPages'
import { DeepLinkCallbackTransport, FLOW_TTL_MS } from './DeepLinkCallbackTransport'
import { assertXaiEndpoint, extractCodexAccountId } from './definitions'
import { describeOAuthError, OAuthHttpError, OAuthServiceError } from './errors'
import { OAuthRuntimeService } from './OAuthRuntimeService'

const CODEX = 'openai-codex'
let server: OAuthServer
let service: OAuthRuntimeService
let logs: () => string

beforeEach(async () => {
  server = await startOAuthServer()
  const { url } = server
  const redirectUri = `http://localhost:${await freePort()}/auth/callback`
  const registrations = {
    [CODEX]: {
      clientId: 'codex-client',
      redirectUri,
      authorizeUrl: `${url}/authorize`,
      tokenUrl: `${url}/token`,
    },
    'grok-cli': { clientId: 'grok-client', redirectUri, discoveryUrl: `${url}/discovery` },
    zentriin: {
      clientId: 'gateway-client',
      authorizePath: '/authorize',
      tokenPath: '/token',
      hosts: [{ value: '127.0.0.1', label: 'Here', description: 'This computer' }],
    },
    copilot: { clientId: 'copilot-client', deviceUrl: `${url}/device`, tokenUrl: `${url}/token` },
    ppio: { clientId: 'ppio client', appSecret: 'ppio-secret', tokenUrl: `${url}/token` },
  }
  vi.stubEnv('SIGN_IN_REGISTRATIONS', JSON.stringify(registrations))
  const app = await testApp({ services: { DbService, CacheService, OAuthRuntimeService } })
  loggerService.open({ folder: app.folder, level: 'silly', consoleLevel: 'none' })
  logs = () => {
    loggerService.finish()
    const names = readdirSync(app.folder).filter((name) => name.endsWith('.log'))
    return names.map((name) => readFileSync(path.join(app.folder, name), 'utf8')).join('')
  }
  onTestFinished(async () => {
    await app.stop()
    await server.stop()
  })
  service = app.get('OAuthRuntimeService')
  for (const providerId of [CODEX, 'grok-cli', 'copilot', 'zentriin'])
    providerService.create({ providerId, name: providerId, presetProviderId: providerId })
  // The person's browser, in which they agree at once.
  vi.spyOn(desktop, 'openExternal').mockImplementation(async (url) => void fetch(url))
})

const read = (providerId = CODEX) => providerService.getByProviderId(providerId)
const ask = (providerId = CODEX) =>
  service.authenticatedFetch(
    providerId,
    ({ accessToken }) => ({
      input: `${server.url}/ask`,
      init: { headers: { authorization: `Bearer ${accessToken}` } },
    }),
    fetch,
    {},
  )

describe('over the browser', () => {
  it('signs in, enables the provider and puts it first, sends requests with the token, and signs out', async () => {
    await expect(ask()).rejects.toThrow('Not signed in to openai-codex')
    expect(await service.signIn(CODEX)).toEqual({ accountId: null })
    expect(providerService.list()[0]).toMatchObject({ id: CODEX, isEnabled: true, authType: 'oauth' })
    expect((await ask()).status).toBe(200)

    service.logout(CODEX)
    expect(read()).toMatchObject({ isEnabled: false, authType: 'api-key' })
    expect(service.hasToken(CODEX)).toBe(false)
    const log = logs()
    expect(log).toContain('openai-codex sign-in succeeded')
    const secrets = server.grants.flatMap(({ code, code_verifier }) => [code, code_verifier])
    for (const secret of [server.accessToken, ...secrets]) expect(log).not.toContain(secret)
  })

  it('waits on whatever other pages say, but not when the service refuses', async () => {
    const opened = vi.mocked(desktop.openExternal).mockResolvedValue()
    const begin = async () => {
      const signIn = service.signIn(CODEX)
      signIn.catch(() => {})
      await vi.waitFor(() => expect(opened).toHaveBeenCalled())
      const address = new URL(opened.mock.lastCall![0])
      const back = new URL(address.searchParams.get('redirect_uri')!)
      const say = (query: string) => fetch(`${back.href}?${query}`).then((page) => page.text())
      return { signIn, address, say, state: address.searchParams.get('state')! }
    }
    const first = await begin()
    for (const query of ['error=denied', 'error=denied&state=x', 'code=stolen&state=x', 'code=stolen'])
      expect(await first.say(query)).toContain('Sign-in failed')
    await fetch(first.address)
    expect(await first.signIn).toEqual({ accountId: null })
    expect(server.grants.map(({ code }) => code)).not.toContain('stolen')

    opened.mockClear()
    const second = await begin()
    await second.say(`error=denied&state=${second.state}`)
    await expect(second.signIn).rejects.toThrow('OAuth provider returned error: denied')
  })

  it('lets one sign-in wait at a time, until the person gives up', async () => {
    const opened = vi.mocked(desktop.openExternal).mockResolvedValue()
    const first = service.signIn(CODEX)
    await expect(service.signIn(CODEX)).rejects.toThrow('A sign-in to openai-codex is already in progress')
    await vi.waitFor(() => expect(opened).toHaveBeenCalled())
    const redirectUri = new URL(opened.mock.calls[0]![0]).searchParams.get('redirect_uri')!
    expect((await fetch(new URL('/favicon.ico', redirectUri))).status).toBe(404)
    await expect(service.signIn('grok-cli')).rejects.toThrow(
      /Failed to start OAuth callback server.*EADDRINUSE/,
    )
    service.cancelSignIn(CODEX)
    expect(await first).toBeNull()
    await expect(fetch(redirectUri)).rejects.toThrow()
  })

  it('finds the addresses of xAI by itself, and trusts no others', async () => {
    await service.signIn('grok-cli')
    expect((await ask('grok-cli')).status).toBe(200)
    const discovery = 'https://auth.x.ai/discovery'
    expect(() => assertXaiEndpoint('https://accounts.x.ai/token', discovery)).not.toThrow()
    for (const foreign of [
      'https://x.ai.example.com/token',
      'https://notx.ai/token',
      'http://auth.x.ai/token',
    ])
      expect(() => assertXaiEndpoint(foreign, discovery)).toThrow('foreign address')
  })
})

it('signs in with a code that people type on the page of the service', async () => {
  const opened = vi.mocked(desktop.openExternal).mockResolvedValue()
  const signIn = service.signIn('copilot')
  await vi.waitFor(() => expect(server.grants.length).toBeGreaterThan(1))
  expect(read('copilot').isEnabled).toBe(false)
  await fetch(opened.mock.calls[0]![0])
  expect(await signIn).toEqual({ accountId: null })
  expect(providerService.getAuthConfig('copilot')).toMatchObject({ accessToken: server.accessToken })

  const left = service.signIn('copilot')
  service.cancelSignIn('copilot')
  expect(await left).toBeNull()
})

describe('tokens', () => {
  it('are renewed once for all requests that find them expired', async () => {
    server.lifetime = 1
    await service.signIn(CODEX)
    server.lifetime = undefined
    const answers = await Promise.all([ask(), ask(), ask()])
    expect(answers.map(({ status }) => status)).toEqual([200, 200, 200])
    expect(server.grants.map(({ grant_type }) => grant_type)).toEqual(['authorization_code', 'refresh_token'])

    // Without a word on their end they are renewed when the service refuses them, also once.
    server.accessToken = 'withdrawn'
    expect((await Promise.all([ask(), ask()])).map(({ status }) => status)).toEqual([200, 200])
    expect(server.grants).toHaveLength(3)
  })

  it('outlive a bad moment of the service, and end when it says so', async () => {
    server.lifetime = 1
    await service.signIn(CODEX)
    server.refusal = { status: 503, body: 'secret-of-the-answer' }
    await expect(ask()).rejects.toThrow('The sign-in to openai-codex could not be renewed at the moment')
    expect(service.hasToken(CODEX)).toBe(true)
    server.refusal = { status: 400, body: '{"error":"invalid_grant"}' }
    await expect(ask()).rejects.toThrow('Not signed in')
    expect(read()).toMatchObject({ isEnabled: false, authType: 'api-key' })
    expect(logs()).not.toContain('secret-of-the-answer')

    // Also when the token is refused before its time.
    server.refusal = undefined
    server.lifetime = undefined
    await service.signIn(CODEX)
    server.accessToken = 'withdrawn'
    server.refusal = { status: 401, body: '{}' }
    await expect(ask()).rejects.toMatchObject({ i18nKey: 'signed_out', providerId: CODEX, statusCode: 401 })
  })

  it('of a sign-out or another person are not overwritten by a late refresh', async () => {
    server.lifetime = 1
    await service.signIn(CODEX)
    const late = service.getValidAccessToken(CODEX)
    service.logout(CODEX)
    expect(await late).toBeNull()
    expect(service.hasToken(CODEX)).toBe(false)
  })

  it('of the person before are gone after a new sign-in', async () => {
    const authConfig = {
      type: 'oauth',
      clientId: 'c',
      accessToken: 'a',
      refreshToken: 'r',
      accountId: 'x',
    } as const
    providerService.update(CODEX, { authConfig })
    server.refusal = { status: 200, body: '{"access_token":"only"}' }
    await service.signIn(CODEX)
    expect(providerService.getAuthConfig(CODEX)).toEqual({
      type: 'oauth',
      clientId: 'codex-client',
      accessToken: 'only',
    })
  })

  it('say whose they are', () => {
    const token = (payload: unknown) => `a.${Buffer.from(JSON.stringify(payload)).toString('base64url')}.c`
    const claim = (id: unknown) => ({ 'https://api.openai.com/auth': { chatgpt_account_id: id } })
    expect(extractCodexAccountId(token(claim('account-1')))).toBe('account-1')
    const others = [token(claim('')), token({}), token(null), 'a.b', 'a.b.c', `${token(claim('x'))}.d`]
    expect(others.map(extractCodexAccountId)).toEqual(others.map(() => null))
  })
})

describe('over a link', () => {
  const begin = async () => {
    const results: [string, OAuthDeepLinkResult][] = []
    const send = vi.spyOn(DeepLinkCallbackTransport.prototype, 'sendConsumedResult')
    send.mockImplementation((...result) => void results.push(result))
    providerService.update('zentriin', {
      endpointConfigs: { 'openai-responses': { baseUrl: `${server.url}/v1` } },
    })
    const { authUrl, state } = await service.startDeepLinkFlow('window-1', 'zentriin')
    const { headers } = await fetch(authUrl, { redirect: 'manual' })
    return { results, state, link: new URL(headers.get('location')!) }
  }

  it('brings the keys of an account, once, to the provider and to the window that asked', async () => {
    await expect(service.startDeepLinkFlow(null, 'zentriin')).rejects.toThrow('not a managed window')
    const { results, state, link } = await begin()
    const wrong = new URL(link)
    wrong.searchParams.set('state', 'somebody-else')
    await service.handleDeepLinkCallback(wrong)
    await service.handleDeepLinkCallback(new URL(link.href.replace('oauth/zentriin', 'oauth/other')))
    expect(server.grants).toEqual([])

    await service.handleDeepLinkCallback(link)
    await service.handleDeepLinkCallback(link)
    expect(results).toEqual([['window-1', { state, apiKeys: 'gateway-key-1,gateway-key-2' }]])
    expect(providerService.getApiKeys('zentriin').map(({ key }) => key)).toEqual([
      'gateway-key-1',
      'gateway-key-2',
    ])
    expect(read('zentriin').isEnabled).toBe(true)
    const hosts = Object.values(read('zentriin').endpointConfigs!).map(({ baseUrl }) => baseUrl)
    expect(new Set(hosts)).toEqual(new Set([server.url, `${server.url}/v1`]))
    expect(logs()).not.toContain('gateway-key')
  })

  it('tells the window what went wrong, and forgets who never came back', async () => {
    server.apiKeys = ['']
    const { results, state, link } = await begin()
    await service.handleDeepLinkCallback(link)
    expect(results).toEqual([['window-1', { state, error: 'No API keys received' }]])

    const late = await begin()
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + FLOW_TTL_MS + 1)
    await service.handleDeepLinkCallback(late.link)
    expect(server.grants).toHaveLength(1)
  })
})

it('offers to sign in only where this build is registered', async () => {
  expect(service.getRegistration(CODEX)).toEqual({ hosts: [] })
  expect(service.getRegistration('openai')).toBeNull()
  expect(getAccountPages('silicon', 'en-US')).toMatchObject({ signIn: undefined, bills: expect.any(String) })
  expect(getAccountPages('openai', 'en-US')).toBeNull()
  expect(getAccountPages('ppio', 'en-US')?.signIn).toBe(
    'https://ppio.com/oauth/authorize?client_id=ppio%20client&scope=api%20openid&response_type=code&redirect_uri=zentristudio%3A%2F%2F',
  )
  await expect(readSignInAnswer({ providerId: 'ppio', code: 'unknown' })).rejects.toThrow(
    'Failed to exchange code for key: 400',
  )
  vi.stubEnv('SIGN_IN_REGISTRATIONS', '{"ppio":{"appSecret":"SECRET')
  expect(getAccountPages('ppio', 'en-US')?.signIn).toBeUndefined()
  expect(logs()).not.toContain('SECRET')
})

it('opens the sealed answer of a sign-in page', () => {
  const answerKey = 'a-key-of-32-letters-for-aes-256!'
  vi.stubEnv('SIGN_IN_REGISTRATIONS', JSON.stringify({ aihubmix: { clientId: 'mine', answerKey } }))
  const iv = randomBytes(16)
  const read = (text: string) => {
    const cipher = createCipheriv('aes-256-cbc', answerKey, iv)
    const encryptedData = cipher.update(text, 'utf8', 'hex') + cipher.final('hex')
    return readSignInAnswer({ providerId: 'aihubmix', iv: iv.toString('hex'), encryptedData })
  }
  expect(read('{"api_keys":[{"value":"the-key"},{"value":"another"}]}')).toBe('the-key')
  expect(read('{"api_keys":[]}')).toBeNull()
  expect(() => read('SECRET')).toThrow(/^The answer of AiHubMix could not be read$/)
})

it('describes failures by the status behind them', () => {
  const refusal = new OAuthHttpError('Refused: 400', 400, 'secret')
  const wrapped = new OAuthServiceError('outer', { cause: new Error('middle', { cause: refusal }) })
  expect(describeOAuthError(wrapped)).toEqual({
    name: 'OAuthHttpError',
    message: 'Refused: 400',
    status: 400,
  })
  expect(describeOAuthError(new TypeError('x'))).toEqual({ name: 'TypeError', message: 'x' })
  expect(describeOAuthError(7)).toEqual({ name: 'UnknownError', message: '7' })
})

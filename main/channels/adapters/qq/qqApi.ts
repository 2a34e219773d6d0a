import { refusedCredentials } from '../../keepConnected'
import { type Patience, platformFetch } from '../../platformFetch'
import { hostOf } from '../../platformHosts'

/** A token isn't used any more when it is about to expire. */
const TOKEN_MARGIN_MS = 60_000
/** What the platform answers for an app that it doesn't know and for a secret that is wrong. */
const REFUSALS: ReadonlySet<unknown> = new Set([100007, 100016])

type Options = Omit<NonNullable<Parameters<typeof platformFetch>[1]>, 'body' | 'headers'> & { body?: unknown }

export class QQError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly code?: unknown,
  ) {
    super(message)
  }
}

/** The calls of the bot platform. Each carries a token that is good for two hours at most. */
export class QQApi {
  private token: { value: string; expiresAt: number } | undefined

  constructor(
    private readonly appId: string,
    private readonly clientSecret: string,
  ) {}

  async getAccessToken({ signal, patienceMs }: Patience = {}): Promise<string> {
    if (this.token && Date.now() < this.token.expiresAt - TOKEN_MARGIN_MS) return this.token.value
    const { ok, status, body } = await platformFetch(`${hostOf('QQ_TOKEN_URL')}/app/getAppAccessToken`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ appId: this.appId, clientSecret: this.clientSecret }),
      signal,
      patienceMs,
    })
    if (status === 401 || REFUSALS.has(body['code'])) {
      throw refusedCredentials('QQ')
    }
    if (!ok) throw new Error(`Failed to get access token: HTTP ${status}`)
    const { access_token: value, expires_in } = body
    if (typeof value !== 'string' || !value || !Number(expires_in)) {
      // Its fields alone: one of them may hold a token.
      throw new Error(`Invalid token response from QQ API: ${Object.keys(body).join(', ') || 'no JSON'}`)
    }
    this.token = { value, expiresAt: Date.now() + Number(expires_in) * 1000 }
    return value
  }

  /** The gateway has refused it before its time. */
  forgetToken(): void {
    this.token = undefined
  }

  async headers(patience?: Patience): Promise<Record<string, string>> {
    return { Authorization: `QQBot ${await this.getAccessToken(patience)}`, 'X-Union-Appid': this.appId }
  }

  async call(endpoint: string, { body, ...options }: Options = {}): Promise<Record<string, unknown>> {
    const headers = await this.headers(options)
    const answer = await platformFetch(`${hostOf('QQ_API_URL')}${endpoint}`, {
      ...options,
      headers: { ...headers, 'content-type': 'application/json' },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    })
    if (answer.ok) return answer.body
    if (answer.status === 401) this.forgetToken()
    const { code, message } = answer.body
    const reason = [message, code].filter(Boolean).join(', code ')
    const text = `QQ API request failed ${endpoint}: HTTP ${answer.status} - ${reason}`
    throw new QQError(text, answer.status, code)
  }
}

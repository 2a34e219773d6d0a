import { isRecord } from '@shared/utils/isRecord'

import { refusedCredentials } from '../../keepConnected'
import { DELIVERY_PATIENCE_MS, type Patience, type PlatformAnswer, platformFetch } from '../../platformFetch'
import { hostOf } from '../../platformHosts'
import type { FeishuDomain } from './feishuRegistration'

const API_URLS = { feishu: 'FEISHU_API_URL', lark: 'LARK_API_URL' } as const
const TOKEN_MARGIN_MS = 60_000
/** An unknown app, a wrong secret; a bot that was forbidden, and one that may not have the long connection. */
const REFUSALS: ReadonlySet<unknown> = new Set([10003, 10014, 403, 514])
const TOKEN_INVALID = 99991663

interface Request {
  /** For the message when it fails. */
  label: string
  method?: string
  body?: Record<string, unknown> | FormData
}

/** What is used of the answers: ids and keys. */
type Texts = Partial<Record<string, string>>

/** The calls of the open platform of Feishu and Lark, which differ in their addresses alone. */
export class FeishuApi {
  readonly url: string
  private token: { value: string; expiresAt: number } | undefined

  constructor(
    domain: FeishuDomain,
    private readonly appId: string,
    private readonly appSecret: string,
  ) {
    this.url = hostOf(API_URLS[domain])
  }

  /** Where the long connection is to be opened. */
  async findSocket(signal: AbortSignal): Promise<{ url: string; pingIntervalMs: number }> {
    const answer = await this.ask(
      '/callback/ws/endpoint',
      { AppID: this.appId, AppSecret: this.appSecret },
      { signal },
    )
    const { URL: url, ClientConfig } = ensureFeishuSuccess(answer, 'Find the long connection')
    const { PingInterval } = isRecord(ClientConfig) ? ClientConfig : {}
    return { url: String(url), pingIntervalMs: Number(PingInterval ?? 120) * 1000 }
  }

  async headers(patience?: Patience): Promise<{ Authorization: string }> {
    if (!this.token || Date.now() >= this.token.expiresAt - TOKEN_MARGIN_MS) {
      const path = '/open-apis/auth/v3/tenant_access_token/internal'
      const answer = await this.ask(path, { app_id: this.appId, app_secret: this.appSecret }, patience)
      ensureFeishuSuccess(answer, 'Sign in')
      const { tenant_access_token: value, expire } = answer.body
      this.token = { value: String(value), expiresAt: Date.now() + Number(expire) * 1000 }
    }
    return { Authorization: `Bearer ${this.token.value}` }
  }

  /** What must not be done twice carries a `uuid`: the platform does it once, however often it is asked. */
  async call(path: string, { label, method = 'POST', body }: Request): Promise<Texts> {
    const isForm = body instanceof FormData
    const patience = { patienceMs: DELIVERY_PATIENCE_MS, isRepeatable: true }
    const answer = await platformFetch(`${this.url}/open-apis${path}`, {
      method,
      headers: { ...(await this.headers(patience)), ...(!isForm && { 'content-type': 'application/json' }) },
      ...(body && { body: isForm ? body : JSON.stringify(body) }),
      ...(isForm && { timeoutMs: 5 * 60_000 }),
      ...patience,
    })
    if (answer.body['code'] === TOKEN_INVALID) this.token = undefined
    return ensureFeishuSuccess(answer, label) as Texts
  }

  private async ask(
    path: string,
    body: Record<string, unknown>,
    patience?: Patience,
  ): Promise<PlatformAnswer> {
    const answer = await platformFetch(`${this.url}${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
      ...patience,
    })
    if (!REFUSALS.has(answer.body['code'])) return answer
    throw refusedCredentials('Feishu', String(answer.body['msg']))
  }
}

/** The data of the answer. What isn't well has a number, whatever its status. */
function ensureFeishuSuccess({ ok, status, body }: PlatformAnswer, label: string): Record<string, unknown> {
  const { code, data } = body
  const { msg, message } = body as Texts
  if (ok && code === 0) return isRecord(data) ? data : {}
  const reason = msg ?? message ?? 'Unexpected Feishu API response'
  throw new Error(
    `${label} failed: ${ok ? '' : `Feishu HTTP ${status}: `}${reason}${code ? ` (code ${code as number})` : ''}`,
  )
}

import { refusedCredentials } from '../../keepConnected'
import { platformFetch } from '../../platformFetch'
import { hostOf } from '../../platformHosts'

type Options = Parameters<typeof platformFetch>[1]

export interface SlackFile {
  name?: string
  mimetype?: string
  size?: number
  url_private?: string
}

export interface SlackEvent {
  type: string
  subtype?: string
  channel: string
  /** When it was written, which also names it in its channel. */
  ts: string
  /** The message whose thread it stands in. */
  thread_ts?: string
  user?: string
  bot_id?: string
  text?: string
  files?: SlackFile[]
}

export interface SlackCommand {
  command: string
  text?: string
  channel_id: string
  user_id: string
  user_name: string
}

/** What comes over the socket. Those with an id are sent again until somebody thanks for them. */
export type SlackEnvelope = { envelope_id?: string } & (
  | { type: 'hello' }
  | { type: 'disconnect'; reason?: string }
  | { type: 'events_api'; payload: { event: SlackEvent } }
  | { type: 'slash_commands'; payload: SlackCommand }
)

/** No other attempt with the same token can go better. */
const REFUSALS: ReadonlySet<unknown> = new Set([
  'invalid_auth',
  'not_authed',
  'not_allowed_token_type',
  'account_inactive',
  'token_revoked',
  'token_expired',
  'missing_scope',
])

/** The Web API, with one of the two tokens of an app. */
export class SlackApi {
  constructor(
    private readonly token: string,
    private readonly tokenName: string,
  ) {}

  call<Result = void>(
    method: string,
    args: Record<string, unknown> = {},
    options?: Options,
  ): Promise<Result> {
    const headers = { 'content-type': 'application/json; charset=utf-8' }
    return this.ask(method, { method: 'POST', body: JSON.stringify(args), ...options }, headers)
  }

  /** Methods that only tell something don't read JSON. */
  read<Result>(method: string, args: Record<string, string>, options?: Options): Promise<Result> {
    return this.ask(`${method}?${new URLSearchParams(args)}`, options)
  }

  private async ask<Result>(
    path: string,
    init: Options = {},
    headers: Record<string, string> = {},
  ): Promise<Result> {
    const [method] = path.split('?', 1)
    const { status, ok, body } = await platformFetch(`${hostOf('SLACK_API_URL')}/api/${path}`, {
      headers: { ...headers, ...this.authorization },
      ...init,
    })
    if (ok && body['ok'] === true) return body as Result
    const { error = ok ? 'unknown error' : `HTTP ${status}`, needed } = body as {
      error?: string
      needed?: string
    }
    if (!REFUSALS.has(error)) throw new Error(`Slack API error ${method}: ${error}`)
    const reason = needed ? `it lacks the scope "${needed}"` : error
    throw refusedCredentials('Slack', `${this.tokenName}: ${reason}`)
  }

  get authorization(): Record<string, string> {
    return { authorization: `Bearer ${this.token}` }
  }
}

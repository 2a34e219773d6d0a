import { refusedCredentials } from '../../keepConnected'
import { DELIVERY_PATIENCE_MS, platformFetch } from '../../platformFetch'
import { hostOf } from '../../platformHosts'

export interface TelegramMessage {
  message_id: number
  chat: { id: number; type: string }
  message_thread_id?: number
  /** That thread is a topic of its chat; answers to a message make threads, too. */
  is_topic_message?: boolean
  from?: { id: number; first_name?: string; last_name?: string; username?: string }
  text?: string
  caption?: string
  /** The same picture in several sizes, the largest last. */
  photo?: TelegramFile[]
  document?: TelegramFile
  audio?: TelegramFile
  video?: TelegramFile
  voice?: TelegramFile
}

export interface TelegramFile {
  file_id: string
  file_name?: string
  mime_type?: string
  file_size?: number
}

export interface TelegramUpdate {
  update_id: number
  message?: TelegramMessage
}

/** The answers of the platform that name a fault, as the person can read them. */
export class TelegramError extends Error {
  constructor(
    readonly status: number,
    description: string,
  ) {
    super(`Telegram: ${description}`)
  }
}

/** The Bot API. Its addresses hold the token, so none of them appears in what is thrown. */
export class TelegramApi {
  constructor(private readonly token: string) {}

  async call<Result>(
    method: string,
    args: Record<string, unknown> = {},
    options: Parameters<typeof platformFetch>[1] = {},
  ): Promise<Result> {
    return this.ask(
      method,
      { body: JSON.stringify(args), ...options },
      { 'content-type': 'application/json' },
    )
  }

  upload(method: string, form: FormData): Promise<unknown> {
    return this.ask(method, { body: form, timeoutMs: 5 * 60_000, patienceMs: DELIVERY_PATIENCE_MS })
  }

  fileUrl = (path: string): string => `${hostOf('TELEGRAM_API_URL')}/file/bot${this.token}/${path}`

  private async ask<Result>(
    method: string,
    init: Parameters<typeof platformFetch>[1],
    headers?: HeadersInit,
  ): Promise<Result> {
    const url = `${hostOf('TELEGRAM_API_URL')}/bot${this.token}/${method}`
    const { status, ok, body } = await platformFetch(url, { method: 'POST', headers, ...init })
    if (ok && body['ok'] === true) return body['result'] as Result
    const { description = `answered with status ${status}` } = body as { description?: string }
    // For a token of a wrong form there is no such page.
    if (status === 401 || (status === 404 && method === 'getMe')) {
      throw refusedCredentials('Telegram')
    }
    throw new TelegramError(status, description)
  }
}

import { refusedCredentials, type RefusedError } from '../../keepConnected'
import { platformFetch } from '../../platformFetch'
import { hostOf } from '../../platformHosts'

type Options = Parameters<typeof platformFetch>[1]

/** Discord turns away bots that don't name themselves so. */
const userAgent = () => `DiscordBot (${hostOf('BOT_WEBSITE_URL')}, 1.0.0)`

export interface DiscordUser {
  id: string
  username?: string
  global_name?: string | null
  bot?: boolean
}

export interface DiscordMessage {
  id: string
  channel_id: string
  /** Missing where two write to each other. */
  guild_id?: string
  author: DiscordUser
  content?: string
  attachments?: { url: string; filename?: string; size?: number }[]
}

/** A command that was chosen from the menu of the chat. */
export interface DiscordInteraction {
  id: string
  token: string
  type: number
  application_id: string
  channel_id: string
  guild_id?: string
  member?: { user: DiscordUser }
  user?: DiscordUser
  data?: { name: string }
}

export class DiscordApi {
  constructor(private readonly token: string) {}

  async call<Result = void>(
    method: string,
    path: string,
    body?: unknown,
    options: Options = {},
  ): Promise<Result> {
    const isForm = body instanceof FormData
    const answer = await platformFetch(`${hostOf('DISCORD_API_URL')}/api/v10${path}`, {
      method,
      headers: {
        authorization: `Bot ${this.token}`,
        'user-agent': userAgent(),
        ...(body !== undefined && !isForm && { 'content-type': 'application/json' }),
      },
      ...(body !== undefined && { body: isForm ? body : JSON.stringify(body) }),
      ...options,
    })
    if (answer.ok) return answer.body as Result
    if (answer.status === 401) throw refusedToken()
    const { message = '' } = answer.body as { message?: string }
    throw new Error(`Discord: ${message || 'no reason given'} (HTTP ${answer.status})`)
  }
}

export const refusedToken = (): RefusedError => refusedCredentials('Discord')

import { mkdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'

import { z } from 'zod'

import { atomicWriteFile } from '../../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../../core/fs'
import { openSecret, sealSecret } from '../../../data/db/secrets'
import type { ChannelLogger } from '../../ChannelAdapter'
import { LoginSchema, type WeixinLogin } from './weixinRecords'

const PLACE = 'channel.wechat'
const MAX_CONTEXT_TOKENS = 1000

const ChatsSchema = z.object({
  cursor: z.string(),
  contextTokens: z.array(z.tuple([z.string(), z.string()])),
})

/** The sign-in of one bot and what its answers need, sealed in files that their owner alone can read. */
export class WeixinAccount {
  login: WeixinLogin | undefined
  /** What comes before it was received. */
  private cursor = ''
  private contextTokens = new Map<string, string>()
  private hasNewContext = false
  private opening: Promise<void> | undefined
  private writing: Promise<void> = Promise.resolve()

  constructor(
    private readonly folder: string,
    private readonly log: ChannelLogger,
  ) {}

  open = (): Promise<void> => (this.opening ??= this.read())

  private async read(): Promise<void> {
    this.login = await this.readFile('login.json', LoginSchema)
    const chats = await this.readFile('chats.json', ChatsSchema)
    this.cursor = chats?.cursor ?? ''
    this.contextTokens = new Map(chats?.contextTokens)
  }

  /** Another token is another conversation with everybody. */
  async signIn(login: WeixinLogin): Promise<void> {
    this.login = login
    this.cursor = ''
    this.contextTokens.clear()
    await this.save('login.json', login)
    await this.saveChats()
  }

  async signOut(): Promise<void> {
    this.login = undefined
    await this.writing
    await rm(path.join(this.folder, 'login.json'), { force: true })
  }

  get position(): string {
    return this.cursor
  }

  async moveOn(cursor: string): Promise<void> {
    if (!this.hasNewContext && (!cursor || cursor === this.cursor)) return
    this.hasNewContext = false
    this.cursor = cursor || this.cursor
    await this.saveChats()
  }

  /** Kept with the next move. */
  rememberContext(userId: string, token: string): void {
    if (!userId || !token || this.contextTokens.get(userId) === token) return
    this.hasNewContext = true
    const { contextTokens } = this
    if (contextTokens.size >= MAX_CONTEXT_TOKENS && !contextTokens.has(userId)) {
      contextTokens.delete(contextTokens.keys().next().value!)
    }
    contextTokens.set(userId, token)
  }

  contextOf = (userId: string): string => this.contextTokens.get(userId) ?? ''

  private saveChats = (): Promise<void> =>
    this.save('chats.json', { cursor: this.cursor, contextTokens: [...this.contextTokens] })

  // ---- files ----------------------------------------------------------------------------------------------

  /** One after the other, so that the last one stays. The bot works on without them. */
  private save(name: string, content: unknown): Promise<void> {
    const file = path.join(this.folder, name)
    const text = sealSecret(JSON.stringify(content), PLACE)
    this.writing = this.writing.then(async () => {
      try {
        await mkdir(this.folder, { recursive: true, mode: 0o700 })
        await atomicWriteFile(file, text, { mode: 0o600 })
      } catch (error) {
        this.log.warn(`Failed to write ${name}`, { error })
      }
    })
    return this.writing
  }

  private async readFile<Schema extends z.ZodType>(
    name: string,
    schema: Schema,
  ): Promise<z.infer<Schema> | undefined> {
    try {
      const text = openSecret(await readFile(path.join(this.folder, name), 'utf8'), PLACE)
      return text === undefined ? undefined : schema.parse(JSON.parse(text))
    } catch (error) {
      // A damaged file must not keep the person from signing in again.
      if (!isNodeError(error, 'ENOENT')) this.log.warn(`${name} can't be read and is forgotten`, { error })
      return undefined
    }
  }
}

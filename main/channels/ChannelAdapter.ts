import {
  type AgentChannel,
  type ChannelConfig,
  type ChannelType,
  getAllowedChats,
} from '@shared/data/channel'
import type { ChannelLogEntry, ChannelSignIn, ChannelStatus } from '@shared/ipc/channels'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { hideSecrets } from '@shared/utils/hideSecrets'

import { t } from '../core/i18n'
import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { keepConnected } from './keepConnected'
import { plainReply, type Reply } from './replies/Reply'

export type MessageId = string | number

export interface ImageAttachment {
  /** In base64. */
  data: string
  media_type: string
}
export interface FileAttachment extends ImageAttachment {
  filename: string
  size: number
}
export interface ChannelMedia {
  images?: ImageAttachment[]
  files?: FileAttachment[]
  /** What the agent is told in the place of a file that could not be had. */
  notes?: string[]
}

interface Written {
  /** Names one conversation on the platform; allow lists hold these. */
  chatId: string
  userId: string
  /** Whatever the person calls themself. */
  userName: string
  /** That of the platform, where it has one. */
  messageId?: MessageId
}
export interface ChannelMessage extends Written {
  text: string
  /** It may still be loading. */
  media?: Promise<ChannelMedia>
  /** Resolves when `userName` is known, if the platform has to be asked for it. */
  named?: Promise<void>
}
export interface ChannelCommand extends Written {
  /** Without its slash. */
  command: string
  args?: string
}

export interface SendOptions {
  /** The message that is answered. */
  replyToMessageId?: MessageId
}

/** What an adapter tells the rest of the program. */
export interface ChannelEvents {
  message: ChannelMessage
  command: ChannelCommand
  log: ChannelLogEntry
  statusChange: ChannelStatus
  /** Somebody has to scan a code, or has done so. */
  qr: Omit<ChannelSignIn, 'channelId'>
  /** A sign-in has brought new keys; the channel is connected anew with them. */
  credentials: Record<string, string>
}

/** With it a gateway goes on after the last event that was received, whoever takes up the line. */
export interface GatewaySession {
  id: string
  /** Where it goes on, if the platform names a place. */
  url?: string
  /** The number of that event. */
  lastSeq: number | null
}

/** The end of the adapter's world. It outlives the adapter, which is made anew whenever its channel changes. */
export interface ChannelHost {
  emit<Name extends keyof ChannelEvents>(name: Name, payload: ChannelEvents[Name]): void
  /** Resolves at once, or when the program listens again: what a platform has then not been thanked for, it sends again. */
  untilListening(): Promise<void>
  /** False when the channel knows the message already: platforms send again what they believe lost. */
  isNew(chatId: string, messageId: MessageId): boolean
  /** Kept for the next adapter of the same bot, also over a restart. */
  session?: GatewaySession
}

const MOST_STRANGERS = 100

/** What an adapter keeps on the disk. It goes with its channel. */
export const channelFolder = (channelId: string): string =>
  application.getPath('feature.channels.data', channelId)

type ConfigOf<Type extends ChannelType> = Extract<ChannelConfig, { type: Type }>
export type ChannelOf<Type extends ChannelType> = AgentChannel & { agentId: string; config: ConfigOf<Type> }

/**
 * One bot on one platform. A subclass says how it connects (`hold`), sends, and shows a growing answer (`openReply`), and
 * hands in what it is told with `receive`.
 */
export abstract class ChannelAdapter<Type extends ChannelType = ChannelType> {
  readonly channelId: string
  readonly agentId: string
  protected readonly config: ConfigOf<Type>
  private readonly ending = new AbortController()
  private working: Promise<void> = Promise.resolve()
  private isConnected = false
  private readonly strangers = new Set<string>()

  constructor(
    readonly channel: ChannelOf<Type>,
    protected readonly host: ChannelHost,
  ) {
    this.channelId = channel.id
    this.agentId = channel.agentId
    this.config = channel.config
  }

  /** The chats that may talk to the bot; they also get what nobody asked for, such as the results of tasks. */
  get notifyChatIds(): readonly string[] {
    return getAllowedChats(this.config)
  }

  /** Whether this chat may talk to the bot. */
  admits(chatId: string): boolean {
    return this.notifyChatIds.includes(chatId)
  }

  // ---- the connection -------------------------------------------------------------------------------------

  get connected(): boolean {
    return this.isConnected
  }

  /**
   * Resolves with the first connection, and fails with what has hindered it. The adapter goes on trying until it is
   * disconnected, unless the platform refuses its key.
   */
  connect(): Promise<void> {
    const first = Promise.withResolvers<void>()
    this.working = keepConnected({
      signal: this.ending.signal,
      log: this.log,
      hold: (connected) =>
        this.hold(this.ending.signal, () => {
          connected()
          this.setStatus(true)
          first.resolve()
        }),
      onLost: (error) => {
        this.setStatus(false, error)
        first.reject(new Error(error))
      },
    }).finally(first.resolve)
    return first.promise
  }

  /** Resolves when nothing of the connection is left. */
  async disconnect(): Promise<void> {
    this.ending.abort(new Error('The channel was disconnected'))
    this.isConnected = false
    await this.working
  }

  /**
   * Opens one connection, calls `connected` once the platform serves it, and settles when it is over and closed: only
   * then comes the next one. A `RefusedError` ends the attempts.
   */
  protected abstract hold(signal: AbortSignal, connected: () => void): Promise<void>

  /** The person has typed the number that the platform wants of them beside the code. */
  answerSignIn?(number: string): void

  private setStatus(connected: boolean, error?: string): void {
    this.isConnected = connected
    this.emit('statusChange', { channelId: this.channelId, connected, ...(error && { error }) })
  }

  // ---- what comes in --------------------------------------------------------------------------------------

  /**
   * For every message of the platform. Whoever isn't on the list hears nothing, but for the id of the chat, with which
   * its owner can put it there. Media and names are asked for when they may talk, and nobody else's message waits for them.
   */
  protected async receive(
    { text, ...written }: Written & { text: string },
    loadMedia?: () => Promise<ChannelMedia>,
    findName?: () => Promise<string>,
  ): Promise<void> {
    const { chatId, messageId } = written
    if (messageId !== undefined && !this.host.isNew(chatId, messageId)) return
    const command = parseCommand(text)
    if (command?.command === 'whoami') return this.tellChatId(chatId, messageId)
    if (!this.admits(chatId)) return this.tellOfStranger(chatId)
    this.acknowledge?.(chatId, messageId)
    if (command && !loadMedia) return this.emit('command', { ...written, ...command })
    const message: ChannelMessage = { ...written, text, ...(loadMedia && { media: this.load(loadMedia) }) }
    if (findName) message.named = findName().then((name) => void (message.userName = name))
    this.emit('message', message)
  }

  /** Shows at once that a message has arrived, long before its answer. */
  protected acknowledge?(chatId: string, messageId: MessageId | undefined): void

  /** Once: nobody shall fill the log from outside. */
  private tellOfStranger(chatId: string): void {
    if (this.strangers.has(chatId) || this.strangers.size >= MOST_STRANGERS) return
    this.strangers.add(chatId)
    this.log.warn(`Ignored a message: the chat ${chatId} is not on the list of this channel`)
  }

  /** Of what the list of this channel holds. */
  protected readonly allowListKind: 'chats' | 'channels' | 'people' = 'chats'

  protected describeChat = (chatId: string): string =>
    t('channels.chat_id', { chatId, list: t(`channels.allowed.${this.allowListKind}`) })

  private async tellChatId(chatId: string, replyToMessageId?: MessageId): Promise<void> {
    try {
      await this.sendMessage(chatId, this.describeChat(chatId), { replyToMessageId })
    } catch (error) {
      this.log.warn('Failed to answer /whoami', { error })
    }
  }

  private async load(loadMedia: () => Promise<ChannelMedia>): Promise<ChannelMedia> {
    try {
      return await loadMedia()
    } catch (error) {
      this.log.warn('Failed to load what came with a message', { error })
      return { notes: ['[Attachment — download failed]'] }
    }
  }

  // ---- what goes out --------------------------------------------------------------------------------------

  /** The whole text, in as many messages as the platform needs for it. Works without a connection, too. */
  abstract sendMessage(chatId: string, text: string, options?: SendOptions): Promise<void>

  async sendFile(_chatId: string, _file: FileAttachment): Promise<void> {
    throw new Error(`Channel type "${this.channel.type}" does not support sending files`)
  }

  /** The answer of one turn. Platforms that can show it while it grows override this. */
  openReply(chatId: string, options?: SendOptions): Reply {
    return plainReply((text) => this.sendMessage(chatId, text, options))
  }

  /** Shows for a few seconds that an answer is being prepared. */
  sendTypingIndicator?(chatId: string): Promise<void>

  // ---- for subclasses -------------------------------------------------------------------------------------

  protected emit<Name extends keyof ChannelEvents>(name: Name, payload: ChannelEvents[Name]): void {
    // What is left of a replaced adapter must not speak for its successor.
    const isState = name === 'statusChange' || name === 'qr' || name === 'credentials'
    if (!isState || !this.ending.signal.aborted) this.host.emit(name, payload)
  }

  /** Into the program's log and into that of the channel, which the settings show. */
  readonly log: ChannelLogger = {
    debug: (...line) => this.write('debug', ...line),
    info: (...line) => this.write('info', ...line),
    warn: (...line) => this.write('warn', ...line),
    error: (...line) => this.write('error', ...line),
  }

  private write(level: ChannelLogEntry['level'], text: string, details: { error?: unknown } = {}): void {
    const { channelId, agentId } = this
    const { error } = details
    const reason = error === undefined ? '' : `: ${getErrorMessage(error)}`
    const logger = loggerService.withContext(`Channel:${this.channel.type}`)
    logger[level](text, { agentId, channelId, ...details })
    this.emit('log', { timestamp: Date.now(), level, message: hideSecrets(text + reason), channelId })
  }
}

export type ChannelLogger = Record<
  ChannelLogEntry['level'],
  (text: string, details?: { error?: unknown } & Record<string, unknown>) => void
>

/** "/new" and "/new@my_bot" are commands, "/etc/hosts" is not. */
export function parseCommand(text: string): { command: string; args?: string } | undefined {
  const [, command, args] = /^\/([a-z][\w-]*)(?:@\w+)?(?:\s+([^]*))?$/i.exec(text.trim()) ?? []
  return command ? { command: command.toLowerCase(), ...(args && { args }) } : undefined
}

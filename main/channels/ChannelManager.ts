import { createHash } from 'node:crypto'
import { rm } from 'node:fs/promises'

import { type AgentChannel, type ChannelType, getBotKey, signsInByCode } from '@shared/data/channel'
import type { chatChannelRoutes, ChannelLogEntry, ChannelSignIn, ChannelStatus } from '@shared/ipc/channels'
import type { HandlersOf } from '@shared/ipc/define'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import type { StreamListener } from '../ai/stream/StreamListener'
import { application } from '../core/application'
import { BaseService, DependsOn, type Disposable, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { agentService } from '../data/agent/AgentService'
import { agentChannelService } from '../data/channel/AgentChannelService'
import type { ChannelChat } from '../data/channel/channelChats'
import { createAdapter } from './adapters'
import {
  type ChannelAdapter,
  type ChannelEvents,
  channelFolder,
  type ChannelHost,
  type ChannelOf,
  type GatewaySession,
} from './ChannelAdapter'
import { ChannelAdapterListener } from './ChannelAdapterListener'
import { ChannelMessageHandler } from './ChannelMessageHandler'
import { keepMessages, takeKeptMessages, type WaitingMessage, withoutMedia } from './keptMessages'
import { type Notice, sendNotice } from './notices'
import { renderQrImage } from './qrImage'
import { FlushController } from './replies/FlushController'

const logger = loggerService.withContext('ChannelManager')

const KEPT_LOG_ENTRIES = 200
/** Platforms send again what they believe lost, within minutes. */
const KEPT_MESSAGE_IDS = 500

/** What outlives the connections of a channel. */
interface ChannelMemory {
  log: ChannelLogEntry[]
  /** What follows is known of this bot. */
  bot: string
  messageIds: Set<string>
  session?: GatewaySession
  status?: ChannelStatus
  signIn?: ChannelSignIn
}

/**
 * The bots through which agents answer on chat platforms: `application.get('ChannelManager')`. Each channel that is
 * switched on has one adapter, which follows every change of its record.
 */
@Injectable('ChannelManager')
@ServicePhase(Phase.WhenReady)
@DependsOn(['AgentSessionRuntimeService', 'IpcApiService', 'WindowManager'])
export class ChannelManager extends BaseService {
  private readonly adapters = new Map<string, ChannelAdapter>()
  /** The beginnings of the present connections: each settles with the first success or failure. */
  private readonly connections = new Map<string, { connected: Promise<void> }>()
  private readonly memories = new Map<string, ChannelMemory>()
  private readonly turns = new KeyedMutex()
  private readonly signInWaiters = new Map<string, Set<(url: string) => void>>()
  private keeping = this.createKeeping()
  private handler = this.createHandler()
  private isStopping = false

  protected override onInit(): void {
    this.isStopping = false
    this.keeping = this.createKeeping()
    this.handler = this.createHandler()
    this.registerDisposable(
      agentChannelService.onDidChange(({ channelId, isConnectionChanged }) => {
        if (isConnectionChanged) void this.syncChannel(channelId).catch(() => {}) // It stands in the channel's log.
      }),
    )
    this.registerDisposable(agentService.onAgentDeleted(({ agentId }) => void this.disconnectAgent(agentId)))
  }

  protected override async onAllReady(): Promise<void> {
    // Those that are made meanwhile connect by themselves.
    const ids = agentChannelService.listChannels().map(({ id }) => id)
    const { messages, positions } = await takeKeptMessages(waitingFile())
    for (const { channelId, messageIds, ...position } of positions) {
      if (!ids.includes(channelId)) continue
      Object.assign(this.memoryOf(channelId), { ...position, messageIds: new Set(messageIds) })
    }
    for (const id of ids) {
      void this.syncChannel(id)
        .catch(() => {}) // It stands in the channel's log.
        .then(() => {
          for (const waiting of messages) if (waiting.channelId === id) this.handler.handleWaiting(waiting)
        })
    }
  }

  protected override async onStop(): Promise<void> {
    this.isStopping = true
    // First nothing more comes in; what is being said still goes out.
    const ids = [...this.adapters.keys()]
    await Promise.all(ids.map((id) => this.turns.runExclusive(id, () => this.disconnect(id))))
    const messages = await this.handler.stop()
    await this.keeping.complete()
    await this.keep(messages)
    this.adapters.clear()
  }

  private keep(messages: readonly WaitingMessage[]): Promise<void> {
    const positions = [...this.memories].map(([channelId, { bot, messageIds, session }]) => ({
      channelId,
      bot,
      messageIds: [...messageIds],
      session,
    }))
    return keepMessages(waitingFile(), { messages, positions })
  }

  /**
   * Platforms don't send again what the bot has received, and a crash comes without warning. Nothing is gathered first: after
   * a crash in the meantime a chat would be told that an answer was interrupted which it has had.
   */
  private createKeeping(): FlushController {
    return new FlushController(() => this.keepWaiting(), 0, 0)
  }

  private async keepWaiting(): Promise<void> {
    try {
      await this.keep(this.handler.listWaiting().map(withoutMedia))
    } catch (error) {
      logger.error('Failed to keep the messages that wait for an answer', error)
    }
  }

  private createHandler(): ChannelMessageHandler {
    return new ChannelMessageHandler(
      (channelId) => this.adapters.get(channelId),
      () => this.keeping.update(),
    )
  }

  // ---- connections ----------------------------------------------------------------------------------------

  /**
   * Brings the channel's connection in line with its record. One change follows the other, so that there are never two
   * bots. Resolves when the old connection is gone; with `awaitConnect` when the new one stands, or fails with what hindered it.
   */
  async syncChannel(channelId: string, { awaitConnect = false } = {}): Promise<void> {
    const connection = await this.turns.runExclusive(channelId, async () => {
      await this.disconnect(channelId)
      this.connections.delete(channelId)
      if (this.isStopping) return undefined
      const channel = agentChannelService.getChannel(channelId)
      if (!channel) await rm(channelFolder(channelId), { recursive: true, force: true })
      if (!channel || !isWanted(channel)) {
        this.adapters.delete(channelId)
        return undefined
      }
      this.meetBot(channel)
      const created = await createAdapter(channel, this.hostFor(channelId))
      if (this.isStopping) return undefined
      this.adapters.set(channelId, created)
      const begun = { connected: created.connect() }
      begun.connected.catch(() => {}) // It goes on trying, and its log says why.
      this.connections.set(channelId, begun)
      return begun
    })
    for (let current = awaitConnect ? connection : undefined; current;) {
      await current.connected
      // Another change may have taken its place before it stood.
      const latest = await this.turns.runExclusive(channelId, async () => this.connections.get(channelId))
      current = latest === current ? undefined : latest
    }
  }

  /** The adapter stays until another one takes its place: it can still deliver what is being said. */
  private async disconnect(channelId: string): Promise<void> {
    const adapter = this.adapters.get(channelId)
    if (!adapter) return
    try {
      await adapter.disconnect()
    } catch (error) {
      logger.warn('Error disconnecting adapter', { channelId, error })
    }
    this.setStatus({ channelId, connected: false })
    // Nobody waits any more for the code to be scanned.
    if (['pending', 'number'].includes(this.getSignIn(channelId)?.status ?? ''))
      this.setSignIn({ channelId, status: 'disconnected' })
  }

  private async disconnectAgent(agentId: string): Promise<void> {
    const own = this.getAgentAdapters(agentId)
    for (const { channelId } of own) this.handler.forgetChannel(channelId)
    await Promise.all(own.map(({ channelId }) => this.syncChannel(channelId)))
  }

  getAdapter = (channelId: string): ChannelAdapter | undefined => this.adapters.get(channelId)

  getAgentAdapters = (agentId: string): ChannelAdapter[] =>
    [...this.adapters.values()].filter((adapter) => adapter.agentId === agentId)

  // ---- what nobody has asked for ----------------------------------------------------------------------------

  /** The chat that is answered in this session, for an agent that speaks up by itself there. */
  followSession(sessionId: string): StreamListener[] {
    const chat = this.findChat(sessionId)
    return chat ? [this.listenFor(chat.channelId, chat.chatId)] : []
  }

  private findChat(sessionId: string): ChannelChat | undefined {
    const chat = agentChannelService.findChat(sessionId)
    return chat && this.adapters.get(chat.channelId)?.admits(chat.chatId) ? chat : undefined
  }

  /** Each chat of these channels, or a single one, hears a turn that it didn't begin; of its failure somebody else tells. */
  followTurn(channelIds: readonly string[], onlyChatId?: string): StreamListener[] {
    return channelIds.flatMap((channelId) => {
      const adapter = this.adapters.get(channelId)
      return adapter ? chatsOf(adapter, onlyChatId).map((chatId) => this.listenFor(channelId, chatId)) : []
    })
  }

  private listenFor(channelId: string, chatId: string): StreamListener {
    const findAdapter = () => this.adapters.get(channelId)
    const track = (delivery: Promise<void>) => void this.handler.track(delivery, `${channelId}:${chatId}`)
    return new ChannelAdapterListener({ findAdapter, chatId, track, suppressErrorMessage: true })
  }

  /** Without waiting for it. */
  tellChannels(channelIds: readonly string[], message: string, onlyChatId?: string): void {
    for (const adapter of channelIds.map(this.getAdapter)) {
      if (adapter) void sendNotice([adapter], { message }, chatsOf(adapter, onlyChatId))
    }
  }

  /**
   * To the chat that is answered in this session: what one person asks for is nothing for the others. From any other session
   * to all chats of the agent. A channel that is named gets it in all of its chats.
   */
  notify(
    { agentId, sessionId, channelId }: { agentId: string; sessionId: string; channelId?: string },
    notice: Notice,
  ) {
    const chat = channelId ? undefined : agentChannelService.findChat(sessionId)
    const wanted = chat?.channelId ?? channelId
    const adapters = this.getAgentAdapters(agentId).filter(
      // Nobody gets it in the place of a chat that may not talk to the bot any more.
      (adapter) => (!wanted || adapter.channelId === wanted) && (!chat || adapter.admits(chat.chatId)),
    )
    return sendNotice(adapters, notice, chat && [chat.chatId])
  }

  // ---- what adapters tell -----------------------------------------------------------------------------------

  private memoryOf(channelId: string): ChannelMemory {
    const memory = this.memories.get(channelId) ?? { log: [], bot: '', messageIds: new Set() }
    this.memories.set(channelId, memory)
    return memory
  }

  /** Platforms count anew for another bot: its first messages may have the numbers of old ones. */
  private meetBot({ id, config }: ChannelOf<ChannelType>): void {
    const memory = this.memoryOf(id)
    const bot = createHash('sha256').update(getBotKey(config)).digest('base64url')
    if (memory.bot !== bot) Object.assign(memory, { bot, messageIds: new Set(), session: undefined })
  }

  private hostFor(channelId: string): ChannelHost {
    const memory = this.memoryOf(channelId)
    const { messageIds } = memory
    const keep = () => this.keeping.update()
    const listeners: { [Name in keyof ChannelEvents]: (payload: ChannelEvents[Name]) => void } = {
      message: (message) => this.handler.handleIncoming(channelId, message),
      command: (command) => this.handler.handleCommand(channelId, command),
      log: (entry) => this.addLogEntry(entry),
      statusChange: (status) => this.setStatus(status),
      qr: (signIn) => this.setSignIn({ channelId, ...signIn }),
      credentials: (credentials) =>
        void agentChannelService.updateChannel(channelId, { config: credentials }),
    }
    return {
      emit: (name, payload) => listeners[name](payload),
      untilListening: () => this.handler.untilReleased(),
      isNew: (chatId, messageId) => {
        const key = `${chatId} ${messageId}`
        if (messageIds.has(key)) return false
        messageIds.add(key)
        if (messageIds.size > KEPT_MESSAGE_IDS) messageIds.delete(messageIds.values().next().value!)
        return true
      },
      get session() {
        return memory.session
      },
      set session(session) {
        memory.session = session
        keep()
      },
    }
  }

  private addLogEntry(entry: ChannelLogEntry): void {
    const { log } = this.memoryOf(entry.channelId)
    log.push(entry)
    if (log.length > KEPT_LOG_ENTRIES) log.shift()
    application.get('IpcApiService').broadcast('channel.log', entry)
  }

  private setStatus(status: ChannelStatus): void {
    this.memoryOf(status.channelId).status = status
    application.get('IpcApiService').broadcast('channel.status', status)
  }

  private setSignIn(signIn: ChannelSignIn): void {
    const { channelId, url, status } = signIn
    this.memoryOf(channelId).signIn = signIn
    const type = this.adapters.get(channelId)?.channel.type
    if (type && signsInByCode(type)) {
      application.get('IpcApiService').broadcast(`channel.${type}.qr_login`, signIn)
    }
    if (status !== 'pending' || !url) return
    for (const resolve of this.signInWaiters.get(channelId) ?? []) resolve(url)
    this.signInWaiters.delete(channelId)
  }

  /** The next code that somebody has to scan. */
  async waitForQrUrl(channelId: string, timeoutMs = 30_000): Promise<string> {
    const { promise, resolve, reject } = Promise.withResolvers<string>()
    const waiters = this.signInWaiters.get(channelId) ?? new Set()
    this.signInWaiters.set(channelId, waiters.add(resolve))
    const timer = setTimeout(() => reject(new Error('Timed out waiting for QR code')), timeoutMs)
    return promise.finally(() => {
      clearTimeout(timer)
      waiters.delete(resolve)
    })
  }

  waitForQrImage = async (channelId: string, timeoutMs?: number): Promise<string> =>
    renderQrImage(await this.waitForQrUrl(channelId, timeoutMs)).toString('base64')

  getChannelLogs = (channelId: string): ChannelLogEntry[] => this.memories.get(channelId)?.log ?? []
  getAllStatuses = (): ChannelStatus[] =>
    [...this.adapters.keys()].map(
      (id) => this.memories.get(id)?.status ?? { channelId: id, connected: false },
    )
  getSignIn = (channelId: string): ChannelSignIn | null => this.memories.get(channelId)?.signIn ?? null

  // ---- quiet for a restore --------------------------------------------------------------------------------

  pause = (reason?: string): Disposable => this.handler.pause(reason)
  drainInFlight = (options: { timeoutMs: number }) => this.handler.drainInFlight(options)
  listActiveWork = () => this.handler.listActiveWork()
}

const chatsOf = (adapter: ChannelAdapter, only?: string): readonly string[] =>
  only === undefined ? adapter.notifyChatIds : [only].filter((chatId) => adapter.admits(chatId))

const isWanted = (channel: AgentChannel): channel is ChannelOf<ChannelType> =>
  channel.isActive && channel.agentId !== null

const waitingFile = () => application.getPath('feature.channels.waiting.file')

const channels = () => application.get('ChannelManager')

export const chatChannelHandlers: HandlersOf<typeof chatChannelRoutes> = {
  'channel.get_logs': (channelId) => channels().getChannelLogs(channelId),
  'channel.get_statuses': () => channels().getAllStatuses(),
  'channel.get_sign_in': (channelId) => channels().getSignIn(channelId),
  'channel.answer_sign_in': async ({ channelId, number }) =>
    channels().getAdapter(channelId)?.answerSignIn?.(number),
}

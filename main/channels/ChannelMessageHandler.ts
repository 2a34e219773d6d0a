import { delay } from '@shared/utils/delay'
import { endsWithin } from '@shared/utils/endsWithin'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { t } from '../core/i18n'
import { PauseHolds } from '../ai/stream/PauseHolds'
import type { Disposable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import {
  type ChannelAdapter,
  type ChannelCommand,
  type ChannelMedia,
  type ChannelMessage,
  type MessageId,
  parseCommand,
} from './ChannelAdapter'
import { describeCut } from './ChannelAdapterListener'
import { createChatSession, describeCommands, findProgramCommand } from './chatSessions'
import { runChatTurn } from './chatTurn'
import type { WaitingMessage } from './keptMessages'
import { timing } from './timing'

const logger = loggerService.withContext('ChannelMessageHandler')

const LAST_WORDS_MS = 3000

/** One conversation on a platform: what is written there is gathered, then answered, one turn after the other. */
interface Chat {
  channelId: string
  chatId: string
  waiting: ChannelMessage[]
  timer?: NodeJS.Timeout
  /** The end of everything that was begun; what comes next follows it. */
  tail: Promise<void>
  /** Ends what is being done now. */
  current: AbortController
  isDropped?: boolean
}

/** The messages of a chat that are answered together. */
export interface ChatQuestion {
  channelId: string
  chatId: string
  userId: string
  userName: string
  text: string
  /** The last one. */
  messageId?: MessageId
  media: ChannelMedia
  /** For the agent's program itself, which knows what it means. */
  isCommand?: boolean
}

/** Turns what people write to the bots into turns of the agents. */
export class ChannelMessageHandler {
  private readonly chats = new Map<string, Chat>()
  private readonly running = new Map<Promise<unknown>, string>()
  /** With their channels. */
  private readonly unanswered = new Map<ChannelMessage, string>()
  /** Those of them that an agent is answering, the last one for all that are answered together. */
  private readonly begun = new Set<ChannelMessage>()
  private isStopped = false
  /** Whatever comes while a backup is being restored waits, and is answered if the program goes on after all. */
  private readonly holds = new PauseHolds('ChannelMessageHandler', () => this.release())
  private released = Promise.withResolvers<void>()

  constructor(
    private readonly findAdapter: (channelId: string) => ChannelAdapter | undefined,
    /** Something is waiting for an agent, or not any more. */
    private readonly onWaitingChange: () => void = () => {},
  ) {}

  handleIncoming(channelId: string, message: ChannelMessage): void {
    const chat = this.chatOf(channelId, message.chatId)
    chat.waiting.push(message)
    this.remember(message, channelId)
    this.answerWhenQuiet(chat)
  }

  handleCommand(channelId: string, { command, args, ...sender }: ChannelCommand): void {
    const chat = this.chatOf(channelId, sender.chatId)
    const { chatId } = chat
    const message = { ...sender, text: `/${command}${args ? ` ${args}` : ''}` }
    const say = (text: string) =>
      this.findAdapter(channelId)?.sendMessage(chatId, text, { replyToMessageId: sender.messageId })
    switch (command) {
      case 'start':
      case 'help':
        return this.enqueue(chat, [message], async () => say(describeCommands(channelId, chatId)))
      case 'new':
        // What was written before belongs to the old session; whoever wants a new one doesn't wait for its answer.
        this.flush(chat)
        chat.current.abort(new Error('A new session was begun'))
        this.remember(message, channelId)
        return this.enqueue(chat, [message], async () => {
          await this.begin(chat, async () => createChatSession(channelId, chatId, sender.userName))
          this.forget([message])
          await say(t('channels.new_session'))
        })
    }
    if (!findProgramCommand(channelId, chatId, command)) {
      return this.handleIncoming(channelId, message)
    }
    this.flush(chat)
    this.remember(message, channelId)
    this.enqueue(chat, [message], (signal) =>
      this.answer(chat, [message], { ...message, channelId, media: {}, isCommand: true }, signal),
    )
  }

  private chatOf(channelId: string, chatId: string): Chat {
    const key = `${channelId}:${chatId}`
    const chat = this.chats.get(key) ?? {
      channelId,
      chatId,
      waiting: [],
      tail: Promise.resolve(),
      current: new AbortController(),
    }
    this.chats.set(key, chat)
    return chat
  }

  // ---- one answer for what belongs together -----------------------------------------------------------------

  private answerWhenQuiet(chat: Chat): void {
    clearTimeout(chat.timer)
    if (!this.holds.isHeld) chat.timer = setTimeout(() => this.flush(chat), timing.batchMs)
  }

  private flush(chat: Chat): void {
    clearTimeout(chat.timer)
    const messages = chat.waiting.splice(0)
    if (messages.length === 0) return
    this.enqueue(chat, messages, async (signal) => {
      const question = await mergeMessages(chat.channelId, messages)
      await this.answer(chat, messages, question, signal)
    })
  }

  private async answer(
    chat: Chat,
    messages: readonly ChannelMessage[],
    question: ChatQuestion,
    signal: AbortSignal,
  ): Promise<void> {
    const findAdapter = () => this.findAdapter(chat.channelId)
    const onStarted = () => {
      this.begun.add(messages.at(-1)!)
      this.forget(messages.slice(0, -1))
    }
    const turn = async () => {
      const outcome = await runChatTurn(question, findAdapter, signal, onStarted)
      if (outcome === 'answered') this.forget(messages)
      return outcome
    }
    for (;;) {
      if ((await this.begin(chat, turn)) !== 'busy') return
      // The person sits before the same session, or a restore has just begun.
      await delay(timing.busyMs, signal)
    }
  }

  /** One after the other; a failure doesn't hold up what follows. */
  private enqueue(
    chat: Chat,
    messages: readonly ChannelMessage[],
    work: (signal: AbortSignal) => Promise<void>,
  ): void {
    const { channelId, chatId } = chat
    chat.tail = chat.tail.then(async () => {
      if (this.isStopped || chat.isDropped) return
      const { signal } = (chat.current = new AbortController())
      try {
        await work(signal)
      } catch (error) {
        if (signal.aborted) return
        const adapter = this.findAdapter(channelId)
        logger.error('Channel message processing failed', { channelId, chatId, error })
        adapter?.log.error('Failed to answer a message', { error })
        await adapter
          ?.sendMessage(chatId, `\u26A0\uFE0F ${t('channels.failed')}`, {
            replyToMessageId: messages.at(-1)?.messageId,
          })
          .catch((reason: unknown) =>
            logger.debug('Failed to send error notification to channel', { error: getErrorMessage(reason) }),
          )
      } finally {
        // Given up for a new session, for instance. What the end of the program hinders is done after its next start.
        if (!this.isStopped) this.forget(messages)
      }
    })
  }

  private remember(message: ChannelMessage, channelId: string): void {
    this.unanswered.set(message, channelId)
    this.onWaitingChange()
  }

  private forget(messages: Iterable<ChannelMessage>): void {
    for (const message of messages) {
      this.unanswered.delete(message)
      this.begun.delete(message)
    }
    this.onWaitingChange()
  }

  /** Its agent is gone, and nobody else answers there. */
  forgetChannel(channelId: string): void {
    for (const [key, chat] of this.chats) {
      if (chat.channelId !== channelId) continue
      chat.isDropped = true
      this.end(chat)
      this.chats.delete(key)
    }
    this.forget([...this.unanswered].flatMap(([message, of]) => (of === channelId ? message : [])))
  }

  listWaiting = (): WaitingMessage[] =>
    [...this.unanswered].map(([message, channelId]) => ({
      channelId,
      message,
      isBegun: this.begun.has(message),
    }))

  /** What the last program has left. An agent that has begun may have done a part of the work, and does nothing twice. */
  handleWaiting({ channelId, message, isBegun }: WaitingMessage): void {
    const { chatId, messageId: replyToMessageId } = message
    const command = message.media ? undefined : parseCommand(message.text)
    if (isBegun) {
      this.enqueue(this.chatOf(channelId, chatId), [message], async () => {
        const adapter = this.findAdapter(channelId)
        if (adapter?.admits(chatId))
          await adapter.sendMessage(chatId, describeCut('interrupted'), { replyToMessageId })
      })
    } else if (command) this.handleCommand(channelId, { ...message, ...command })
    else this.handleIncoming(channelId, message)
  }

  /** What was said so far still goes out, if that is soon done. */
  async stop(): Promise<WaitingMessage[]> {
    this.isStopped = true
    for (const chat of this.chats.values()) this.end(chat)
    await endsWithin(Promise.allSettled(this.running.keys()), LAST_WORDS_MS)
    return this.listWaiting()
  }

  private end(chat: Chat): void {
    clearTimeout(chat.timer)
    chat.current.abort(new Error('Nobody answers there any more'))
  }

  // ---- quiet for a restore --------------------------------------------------------------------------------

  async untilReleased(): Promise<void> {
    while (this.holds.isHeld) await this.released.promise
  }

  private async begin<Result>({ channelId, chatId }: Chat, work: () => Promise<Result>): Promise<Result> {
    await this.untilReleased()
    return this.track(work(), `${channelId}:${chatId}`)
  }

  /** A restore waits for it. */
  async track<Result>(work: Promise<Result>, id: string): Promise<Result> {
    this.running.set(work, id)
    try {
      return await work
    } finally {
      this.running.delete(work)
    }
  }

  /** Nothing new is begun; what an agent is answering goes on until it is delivered. */
  pause(reason?: string): Disposable {
    for (const chat of this.chats.values()) clearTimeout(chat.timer)
    return this.holds.hold(reason)
  }

  private release(): void {
    this.released.resolve()
    this.released = Promise.withResolvers()
    for (const chat of this.chats.values()) if (chat.waiting.length > 0) this.answerWhenQuiet(chat)
  }

  drainInFlight = ({ timeoutMs }: { timeoutMs: number }) => this.holds.drain(() => this.running, timeoutMs)

  listActiveWork = () => [
    ...[...this.chats].flatMap(([id, { waiting }]) =>
      waiting.length > 0 ? { id, summary: `buffered=${waiting.length}` } : [],
    ),
    ...[...this.running.values()].map((id) => ({ id, summary: 'a turn is answered' })),
  ]
}

async function mergeMessages(channelId: string, messages: readonly ChannelMessage[]): Promise<ChatQuestion> {
  for (const { named } of messages) await named
  const [first] = messages
  const { chatId, userId, userName } = first!
  const media = await Promise.all(
    messages.map(async (message): Promise<ChannelMedia> => (await message.media) ?? {}),
  )
  const authors = new Set(messages.map((message) => message.userId))
  return {
    channelId,
    chatId,
    userId,
    userName,
    // Of several people in a group the agent must know who says what.
    text: messages
      .filter(({ text }) => text)
      .map(({ text, userName: author }) => (authors.size > 1 ? `${author}: ${text}` : text))
      .join('\n'),
    messageId: messages.findLast(({ messageId }) => messageId !== undefined)?.messageId,
    media: {
      images: media.flatMap(({ images = [] }) => images),
      files: media.flatMap(({ files = [] }) => files),
      notes: media.flatMap(({ notes = [] }) => notes),
    },
  }
}

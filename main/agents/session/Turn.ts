import { isDeepStrictEqual } from 'node:util'

import type { ChatChunk } from '@shared/ai/chat'
import type { AgentSessionMessage } from '@shared/data/agent'
import type { MessageSnapshot } from '@shared/data/message'
import type { ThinkingOption } from '@shared/data/model'

/** How a turn is to be answered. What differs from the last turn may need another program. */
export interface TurnOptions {
  modelId: string
  reasoningEffort: ThinkingOption
  fastMode: boolean
  /** Knowledge bases that the person chose for the turn. */
  knowledgeBaseIds?: string[]
  /** What an agent may do for the chat channel that has sent it, where that has a mode of its own. */
  channelMode?: string
}

export function isSameTurnOptions(a: TurnOptions, b: TurnOptions): boolean {
  const isSameScope = isDeepStrictEqual(a.knowledgeBaseIds?.toSorted(), b.knowledgeBaseIds?.toSorted())
  return (
    isSameScope &&
    a.modelId === b.modelId &&
    a.reasoningEffort === b.reasoningEffort &&
    a.fastMode === b.fastMode &&
    a.channelMode === b.channelMode
  )
}

export interface TurnContent {
  /** The message that the answer fills. */
  assistantMessageId: string
  /** Absent: the program speaks by itself. */
  userMessage?: AgentSessionMessage
  /** The person said it while the last answer was still coming. */
  isSteer?: boolean
  messageSnapshot: MessageSnapshot
  options: TurnOptions
  /** Nobody sits before it. */
  headless: boolean
}

/** What a program has to know of a turn to serve it. */
export type TurnRequest = Pick<TurnContent, 'options' | 'headless'>

/**
 * One message of the agent on its way. The program may speak before anybody listens: what it says waits here until the
 * stream is opened.
 */
export class Turn {
  readonly id = crypto.randomUUID()
  readonly abortController = new AbortController()
  /** The program knows of it: it was told the person's message, or speaks by itself. */
  isBegun = false
  private unread: ChatChunk[] = []
  private reader: ReadableStreamDefaultController<ChatChunk> | undefined
  private outcome: { error?: unknown } | undefined

  constructor(readonly content: TurnContent) {}

  /** The program has said everything, or nothing more is wanted of it. */
  get isOver(): boolean {
    return this.outcome !== undefined
  }

  open(reader: ReadableStreamDefaultController<ChatChunk>): void {
    this.reader = reader
    for (const chunk of [{ type: 'start' } as const, ...this.unread]) reader.enqueue(chunk)
    this.unread = []
    this.tellEnd()
  }

  write(chunk: ChatChunk): void {
    if (this.isOver) return
    if (this.reader) this.reader.enqueue(chunk)
    else this.unread.push(chunk)
  }

  end(outcome: { error?: unknown } = {}): void {
    if (this.isOver) return
    this.outcome = outcome
    this.tellEnd()
  }

  /** Its stream ends, and another one comes later. */
  leave(): void {
    this.reader?.close()
    this.reader = undefined
  }

  private tellEnd(): void {
    const { reader, outcome } = this
    if (!reader || !outcome) return
    this.reader = undefined
    if (outcome.error === undefined) reader.close()
    else reader.error(outcome.error)
  }
}

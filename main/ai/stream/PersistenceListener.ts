import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import { type SerializedError, serializeError } from '@shared/ai/serializedError'
import type { MessageStats } from '@shared/data/message'

import { loggerService } from '../../core/logger'
import { mergeErrorIntoMessage } from '../requests/messages/endings'
import { AnswerJournal } from './AnswerJournal'
import type { StreamExecutionResult, StreamListener } from './StreamListener'

const logger = loggerService.withContext('PersistenceListener')

/** Where finished answers are kept. */
export interface PersistenceBackend {
  /** For the log. */
  readonly kind: string
  /** The message that waits for the answer; what is said is written down at once (AnswerJournal.ts). */
  readonly messageId?: string
  /** Whether an answer in which nothing was said is stored. */
  readonly canPersistEmptyTerminal: boolean
  persistAssistant(answer: FinishedAnswer): void | Promise<void>
  afterPersist?(finalMessage: ChatMessage): void | Promise<void>
}

export interface FinishedAnswer {
  /** With the error that ended it, if any. */
  finalMessage?: ChatMessage
  status: 'success' | 'paused' | 'error'
  /** False when it ended before its first piece. */
  hasBegun: boolean
  runtimeStats: MessageStats
}

interface Options {
  topicId: string
  /** Of the answers that it stores; absent: of all. */
  modelId?: string
  backend: PersistenceBackend
  onPersistFailed(error: SerializedError): void
}

/** Stores the answers of a turn when they end. */
export class PersistenceListener implements StreamListener {
  readonly id: string
  private readonly journal: AnswerJournal | undefined

  constructor(private readonly options: Options) {
    const {
      modelId = '',
      backend: { kind, messageId },
    } = options
    this.id = `persistence:${kind}:${modelId}`
    this.journal = messageId === undefined ? undefined : new AnswerJournal({ kind, messageId })
  }

  onChunk(chunk: ChatChunk, modelId: string): void {
    if (this.isMeant(modelId)) this.journal?.add(chunk)
  }

  onRemoved = (): void => void this.journal?.remove()
  onDone = (result: StreamExecutionResult): Promise<void> => this.persist(result)
  onPaused = (result: StreamExecutionResult): Promise<void> => this.persist(result)
  onError = (result: StreamExecutionResult): Promise<void> => this.persist(result)
  isAlive = (): boolean => true

  private isMeant(modelId: string | undefined): boolean {
    return this.options.modelId === undefined || this.options.modelId === modelId
  }

  private async persist(result: StreamExecutionResult): Promise<void> {
    if (!this.isMeant(result.modelId)) return
    const { topicId, backend, onPersistFailed } = this.options
    const { status, error, runtimeTiming, hasBegun = true } = result
    const finalMessage = error ? mergeErrorIntoMessage(result.finalMessage, error) : result.finalMessage
    if (!finalMessage?.parts.length && !backend.canPersistEmptyTerminal) return
    const contextTokens = finalMessage?.metadata?.stats?.contextTokens
    try {
      await backend.persistAssistant({
        finalMessage,
        status,
        hasBegun,
        runtimeStats: {
          ...(runtimeTiming && { runtimeTiming }),
          ...(contextTokens !== undefined && { contextTokens }),
        },
      })
    } catch (failure) {
      const err = serializeError(failure)
      logger.error('Failed to store an answer', { topicId, backend: backend.kind, err })
      return onPersistFailed(err)
    }
    await this.journal?.remove()
    if (status === 'success' && finalMessage) await backend.afterPersist?.(finalMessage)
  }
}

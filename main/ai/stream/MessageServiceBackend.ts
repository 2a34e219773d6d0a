import type { ChatMessage } from '@shared/ai/chat'
import { serializeError } from '@shared/ai/serializedError'
import { isDataApiNotFoundError } from '@shared/data/api/errors'
import type { ContextSettingsOverride } from '@shared/data/assistant'
import type { TurnOptions } from '@shared/data/message'

import { loggerService } from '../../core/logger'
import { messageService } from '../../data/message/MessageService'
import { trimOversizedToolOutputs } from '../context/persistedOutputs'
import { closeParts } from '../requests/messages/endings'
import { reopenApproval } from './approvals'
import type { AnswerStore } from './endStaleAnswers'
import type { FinishedAnswer, PersistenceBackend } from './PersistenceListener'

const logger = loggerService.withContext('PersistenceListener')

/** The journals of answers in ordinary topics. */
export const MESSAGE_JOURNALS = 'message'

export const topicAnswers: AnswerStore<{ id: string }> = {
  name: 'assistant messages',
  kind: MESSAGE_JOURNALS,
  findPending: () => messageService.findPendingAssistantMessageIds().map((id) => ({ id })),
  readParts: ({ id }) => messageService.getById(id).data.parts,
  writeParts: ({ id }, parts) => messageService.update(id, { data: { parts } }),
  markError: (ids) => messageService.markMessagesError(ids),
}

interface Options {
  /** The empty message that waits for the answer, or the one that it goes on with. */
  assistantMessageId: string
  turnOptions?: TurnOptions
  /** Of the assistant. */
  contextSettingsOverride?: ContextSettingsOverride | null
  afterPersist?(finalMessage: ChatMessage): void
}

/** Keeps the answers of ordinary topics. */
export class MessageServiceBackend implements PersistenceBackend {
  readonly kind = MESSAGE_JOURNALS
  readonly messageId: string
  /** The message is there already, and would wait for ever. */
  readonly canPersistEmptyTerminal = true
  readonly afterPersist: Options['afterPersist']

  constructor(private readonly options: Options) {
    this.messageId = options.assistantMessageId
    this.afterPersist = options.afterPersist
  }

  async persistAssistant({ finalMessage, status, hasBegun, runtimeStats }: FinishedAnswer): Promise<void> {
    const { assistantMessageId: id, turnOptions, contextSettingsOverride } = this.options
    const given = finalMessage?.parts ?? []
    // The user has approved a tool, and it never came to run: the consent is asked for again.
    const isUntouched = status === 'error' && !hasBegun
    const parts = isUntouched
      ? given.map(reopenApproval)
      : await trimOversizedToolOutputs(closeParts(given, status), contextSettingsOverride)
    const data = { parts, ...(turnOptions && { turnOptions }) }
    const store = () =>
      unlessDeleted(() => messageService.finalizeAssistantMessage(id, { data, status, runtimeStats }))
    try {
      store()
    } catch (error) {
      if (isDiskTrouble(error)) storeLater(store)
      // Whatever can't be stored, the message must not look as if somebody were still writing it.
      else messageService.markMessagesError([id])
      throw error
    }
  }
}

/** The user may delete a message while it is being written. */
function unlessDeleted(write: () => unknown): void {
  try {
    write()
  } catch (error) {
    if (!isDataApiNotFoundError(error)) throw error
  }
}

const TRY_AGAIN_MS = 2_000

/** Nobody else has what was said, so it waits here until there is room again or the program ends. */
function storeLater(store: () => void): void {
  const timer = setInterval(() => {
    try {
      store()
    } catch (error) {
      if (isDiskTrouble(error)) return
      logger.error('An answer that had to wait for the disk is lost', serializeError(error))
    }
    clearInterval(timer)
  }, TRY_AGAIN_MS).unref()
}

/** The disk is full or fails, or another program holds the database: the answer itself is in order. */
const isDiskTrouble = (error: unknown): boolean =>
  /^SQLITE_(?:FULL|IOERR|BUSY)/.test(String((error as { code?: unknown }).code))

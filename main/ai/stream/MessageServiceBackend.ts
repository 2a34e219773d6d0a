import type { ChatMessage } from '@shared/ai/chat'
import { isDataApiNotFoundError } from '@shared/data/api/errors'
import type { MessagePart, TurnOptions } from '@shared/data/message'

import { messageService } from '../../data/services/MessageService'
import { finalizeInterruptedParts } from '../requests/messages/endings'
import { reopenApproval } from './approvals'
import type { FinishedAnswer, PersistenceBackend } from './PersistenceListener'

interface Options {
  /** The empty message that waits for the answer, or the one that it goes on with. */
  assistantMessageId: string
  turnOptions?: TurnOptions
  afterPersist?(finalMessage: ChatMessage): void
}

/** Keeps the answers of ordinary topics. */
export class MessageServiceBackend implements PersistenceBackend {
  readonly kind = 'message'
  /** The message is there already, and would wait for ever. */
  readonly canPersistEmptyTerminal = true
  readonly afterPersist: Options['afterPersist']

  constructor(private readonly options: Options) {
    this.afterPersist = options.afterPersist
  }

  persistAssistant({ finalMessage, status, hasBegun, runtimeStats }: FinishedAnswer): void {
    const { assistantMessageId: id, turnOptions } = this.options
    const given = finalMessage?.parts ?? []
    // The user has approved a tool, and it never came to run: the consent is asked for again.
    const isUntouched = status === 'error' && !hasBegun
    const parts = isUntouched ? given.map(reopenApproval) : endTexts(finalizeInterruptedParts(given, status))
    this.unlessDeleted(() => {
      try {
        const data = { parts, ...(turnOptions && { turnOptions }) }
        messageService.finalizeAssistantMessage(id, { data, status, runtimeStats })
      } catch (error) {
        // Whatever can't be stored, the message must not look as if somebody were still writing it.
        messageService.markMessagesError([id])
        throw error
      }
    })
  }

  persistProgress({ parts }: ChatMessage): void {
    // In the form in which it stays if nobody comes back to it.
    const closed = endTexts(finalizeInterruptedParts(parts, 'error'))
    this.unlessDeleted(() =>
      messageService.update(this.options.assistantMessageId, { data: { parts: closed } }),
    )
  }

  /** The user may delete a message while it is being written. */
  private unlessDeleted(write: () => unknown): void {
    try {
      write()
    } catch (error) {
      if (!isDataApiNotFoundError(error)) throw error
    }
  }
}

const endTexts = (parts: MessagePart[]): MessagePart[] =>
  parts.map((part) =>
    part.type === 'text' && part.state === 'streaming' ? { ...part, state: 'done' as const } : part,
  )

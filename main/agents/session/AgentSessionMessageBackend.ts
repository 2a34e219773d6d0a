import type { ChatMessage } from '@shared/ai/chat'
import { isDataApiNotFoundError } from '@shared/data/api/errors'

import { closeParts } from '../../ai/requests/messages/endings'
import type { FinishedAnswer, PersistenceBackend } from '../../ai/stream/PersistenceListener'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import type { AnswerStore } from '../../ai/stream/endStaleAnswers'

/** The journals of answers in sessions. */
const SESSION_JOURNALS = 'agents-db'

export const sessionAnswers: AnswerStore<{ id: string; sessionId: string }> = {
  name: 'agent-session messages',
  kind: SESSION_JOURNALS,
  findPending: () => agentSessionMessageService.findPendingAssistantMessages(),
  readParts: ({ id, sessionId }) => agentSessionMessageService.getSessionMessage(sessionId, id).data.parts,
  writeParts: ({ id, sessionId }, parts) =>
    agentSessionMessageService.replaceMessageParts(sessionId, id, parts),
  markError: (ids) => agentSessionMessageService.markMessagesError(ids),
}

interface Options {
  sessionId: string
  assistantMessageId: string
  modelId: string
  /** With it the conversation can be taken up after this message. */
  readResumeToken(): string | undefined
  afterPersist(finalMessage: ChatMessage): void
}

/** Keeps the answers of agents. */
export class AgentSessionMessageBackend implements PersistenceBackend {
  readonly kind = SESSION_JOURNALS
  readonly messageId: string
  readonly canPersistEmptyTerminal = true
  readonly afterPersist: Options['afterPersist']

  constructor(private readonly options: Options) {
    this.messageId = options.assistantMessageId
    this.afterPersist = options.afterPersist
  }

  persistAssistant({ finalMessage, status, runtimeStats }: FinishedAnswer): void {
    const { sessionId, assistantMessageId: id, modelId, readResumeToken } = this.options
    const parts = closeParts(finalMessage?.parts ?? [], status)
    const message = { id, role: 'assistant' as const, status, data: { parts }, modelId }
    try {
      agentSessionMessageService.saveMessage({
        sessionId,
        runtimeResumeToken: readResumeToken(),
        runtimeStats,
        message,
      })
    } catch (error) {
      // The person may delete a session while it is at work.
      if (!isDataApiNotFoundError(error)) throw error
    }
  }
}

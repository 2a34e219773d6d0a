import type { AgentSessionMessage } from '@shared/data/agent'

import { application } from '../../core/application'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { textOf } from '../claudeCode/userMessage'

/**
 * What the person has said to an agent that was stopped, or ended, before it heard it. It stands in the conversation like
 * everything else, so the agent is told with the next message. This outlives the program.
 */

/** Those of sessions that nobody goes on with are forgotten in time. */
const MOST = 100

export const noteUnheard = (sessionId: string, messageId: string): void =>
  change((unheard) => [...unheard, { sessionId, messageId }].slice(-MOST))

export const noteHeard = (messages: readonly Pick<AgentSessionMessage, 'id'>[]): void =>
  change((unheard) => unheard.filter(({ messageId }) => !messages.some(({ id }) => id === messageId)))

/** Those before a message. `waiting` have a turn of their own to come. */
export function findUnheard(message: AgentSessionMessage, waiting: readonly string[]): AgentSessionMessage[] {
  // A command of the program has to stand alone.
  if (textOf(message).trimStart().startsWith('/')) return []
  const { sessionId } = message
  const isMeant = (id: string) => id < message.id && !waiting.includes(id)
  return read().flatMap((unheard) => {
    if (unheard.sessionId !== sessionId || !isMeant(unheard.messageId)) return []
    try {
      return agentSessionMessageService.getSessionMessage(sessionId, unheard.messageId)
    } catch {
      return [] // The person has deleted it.
    }
  })
}

type Unheard = { sessionId: string; messageId: string }

const read = (): Unheard[] => application.get('CacheService').getPersist('agents.unheard_messages')

const change = (edit: (unheard: Unheard[]) => Unheard[]): void =>
  application.get('CacheService').setPersist('agents.unheard_messages', edit(read()))

import { serializeError } from '@shared/ai/serializedError'
import { isAutomaticName } from '@shared/ai/conversationTitle'

import { application } from '../../../core/application'
import { loggerService } from '../../../core/logger'
import { agentSessionService } from '../../../data/agent/AgentSessionService'
import { topicService } from '../../../data/topic/TopicService'

const logger = loggerService.withContext('TopicNamingService')

/** What gets its name by itself. */
export interface NamedConversation {
  kind: 'topic' | 'agent session'
  /** For the log. */
  address: { topicId: string } | { sessionId: string }
  /** "topic:7" */
  key: string
  read(): { name: string; isNameManuallyEdited: boolean }
  /** Stores a name that nobody chose. */
  rename(name: string): void
}

export const topicOf = (topicId: string): NamedConversation => ({
  kind: 'topic',
  address: { topicId },
  key: `topic:${topicId}`,
  read: () => topicService.getById(topicId),
  rename(name) {
    topicService.update(topicId, { name, isNameManuallyEdited: false })
    application.getReady('IpcApiService')?.broadcast('ai.topic.auto_renamed', { topicId })
  },
})

export const sessionOf = (sessionId: string): NamedConversation => ({
  kind: 'agent session',
  address: { sessionId },
  key: `agent-session:${sessionId}`,
  read: () => agentSessionService.getById(sessionId),
  rename(name) {
    agentSessionService.update(sessionId, { name, isNameManuallyEdited: false })
    application.getReady('IpcApiService')?.broadcast('ai.agent.session.auto_renamed', { sessionId })
  },
})

/** The name as long as nobody has chosen one; a provisional name was cut from one of the `userTexts`. */
export function findAutomaticName(
  { kind, address, read }: NamedConversation,
  userTexts: readonly string[] = [],
): string | undefined {
  try {
    const { name, isNameManuallyEdited } = read()
    if (isNameManuallyEdited) return undefined
    const isAutomatic = isAutomaticName(name) || userTexts.some((text) => isAutomaticName(name, text))
    return isAutomatic ? name : undefined
  } catch (error) {
    logger.debug(`Failed to read ${kind} for auto-rename`, { ...address, error: serializeError(error) })
    return undefined
  }
}

export function renameIfStillAutomatic(
  conversation: NamedConversation,
  name: string,
  userTexts: readonly string[],
): void {
  const current = findAutomaticName(conversation, userTexts)
  if (current !== undefined && name && name !== current.trim()) conversation.rename(name)
}

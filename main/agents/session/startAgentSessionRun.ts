import { buildAgentSessionTopicId } from '@shared/data/agent'
import { DataApiError } from '@shared/data/api/errors'
import type { MessagePart } from '@shared/data/message'

import type { StreamListener } from '../../ai/stream/StreamListener'
import type { ChatContextProvider } from '../../ai/stream/turns/ChatContextProvider'
import { application } from '../../core/application'

export interface AgentSessionRun {
  sessionId: string
  userParts: MessagePart[]
  /** They hear of the turn and its end. With `requireIdle` the first does so before the answer is stored. */
  listeners: [StreamListener, ...StreamListener[]]
  /** Nobody sits before it, as with channels and tasks. */
  headless: boolean
  /** Begins now or not at all, and only while the session is this agent's. Else the message waits for its turn. */
  requireIdle?: { expectedAgentId: string }
}

type AgentSessionRunResult = { mode: 'started' } | { mode: 'not-started'; reason: 'busy' | 'session-invalid' }

/** A turn that no window has asked for. Refused, it leaves nothing behind. */
export function startAgentSessionRun(
  provider: ChatContextProvider,
  { sessionId, userParts, listeners, headless, requireIdle }: AgentSessionRun,
): Promise<AgentSessionRunResult> {
  const [primary, ...others] = listeners
  if (!primary) throw new Error('startAgentSessionRun requires at least one listener')
  const streams = application.get('AiStreamManager')
  const topicId = buildAgentSessionTopicId(sessionId)
  return streams.withDispatchLock(topicId, async () => {
    if (streams.isWriteQuiesced) {
      throw new Error(
        'AiStreamManager is write-quiesced (backup restore in progress); refusing a new agent-session turn',
      )
    }
    try {
      const prepared = await provider.prepareDispatch(
        primary,
        { topicId, trigger: 'submit-message', userMessageParts: userParts, headless },
        {
          hasLiveStream: streams.hasLiveStream(topicId),
          requireIdle: requireIdle !== undefined,
          ...requireIdle,
        },
      )
      if ('blocked' in prepared) throw new Error(prepared.blocked.message ?? prepared.blocked.reason)
      const { models, listeners: own, lifecycle } = prepared
      const rest = own.filter(({ id }) => id !== primary.id)
      const all = requireIdle ? [primary, ...others, ...rest] : [...own, ...others]
      streams.send({ topicId, models, listeners: all, lifecycle })
      return { mode: 'started' }
    } catch (error) {
      const reason = requireIdle && error instanceof DataApiError && REFUSALS[error.code]
      if (!reason) throw error
      return { mode: 'not-started', reason }
    }
  })
}

const REFUSALS: Partial<Record<string, 'busy' | 'session-invalid'>> = {
  RESOURCE_LOCKED: 'busy',
  NOT_FOUND: 'session-invalid',
}

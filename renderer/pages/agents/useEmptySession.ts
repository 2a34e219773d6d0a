import type { AgentSession, AgentSessionWorkspaceSource } from '@shared/data/agent'
import { buildAgentSessionTopicId } from '@shared/data/agent'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { hasDraft } from '@renderer/components/composer/drafts'
import { toast } from '@renderer/components/kit'
import { compareResourceRecency } from '@renderer/components/resource-list'
import { useSessionMutations } from '@renderer/hooks/agents'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('AgentPage')

/** Who has left more sessions without a name has named none; asking after all would take long. */
const MOST_CHECKED = 10

export interface NewSession {
  agentId: string
  workspace: AgentSessionWorkspaceSource
  /** Such as the one that was just deleted. */
  excludedId?: string
}

/** Opens a new session, or one that nobody has written in: it is as good. */
export function useEmptySession(
  sessions: readonly AgentSession[],
  onOpen: (session: AgentSession) => void,
): (wanted: NewSession) => Promise<AgentSession | undefined> {
  const { t } = useTranslation()
  const { createSession } = useSessionMutations()
  // No state: a second click comes before anything is drawn.
  const isCreating = useRef(false)
  return async ({ agentId, workspace, excludedId }) => {
    if (isCreating.current) return undefined
    isCreating.current = true
    try {
      const candidates = sessions.filter(
        (session) => session.id !== excludedId && session.agentId === agentId && isIn(session, workspace),
      )
      const unused = await findUnused(candidates)
      const session = unused ?? (await createSession({ agentId, name: '', workspace }))
      onOpen(session)
      return session
    } catch (error) {
      logger.error('Failed to create empty agent session', { agentId, error })
      void toast.error(formatErrorMessageWithPrefix(error, t('agent.session.create.error.failed')))
      return undefined
    } finally {
      isCreating.current = false
    }
  }
}

const isIn = (session: AgentSession, source: AgentSessionWorkspaceSource) =>
  source.type === 'system' ? session.workspace.type === 'system' : session.workspaceId === source.workspaceId

async function findUnused(sessions: readonly AgentSession[]): Promise<AgentSession | undefined> {
  const untitled = sessions
    .filter(({ id, name }) => !name && !hasDraft(buildAgentSessionTopicId(id)))
    .toSorted((a, b) => compareResourceRecency(a.updatedAt, b.updatedAt))
    .slice(0, MOST_CHECKED)
  const areEmpty = await Promise.all(untitled.map(({ id }) => hasNoMessages(id)))
  return untitled.find((_, index) => areEmpty[index])
}

/** The times of a session don't tell: a first message may come within a moment. */
async function hasNoMessages(sessionId: string): Promise<boolean> {
  try {
    const { items } = await dataApiService.get('/agent-sessions/:sessionId/messages', {
      params: { sessionId },
      query: { limit: 1 },
    })
    return items.length === 0
  } catch (error) {
    logger.warn('Failed to verify reusable empty agent session', { sessionId, error })
    return false
  }
}

import type { AgentSession, AgentSessionWorkspaceSource } from '@shared/data/agent'
import { buildAgentSessionTopicId } from '@shared/data/agent'
import { useRef } from 'react'

import type { ComposerDraft } from '@renderer/components/composer/document/draft'
import { hasDraft, keepDraft } from '@renderer/components/composer/drafts'
import { compareResourceRecency } from '@renderer/components/conversation-list'
import { useSessionMutations } from '@renderer/hooks/agents'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

import { catchLetters } from './catchLetters'
import { useOpenSessions } from './openSessions'

const logger = loggerService.withContext('AgentPage')

/** Who has left more sessions without a name has named none; asking after all would take long. */
const MOST_CHECKED = 10

export interface NewSession {
  agentId: string
  workspace: AgentSessionWorkspaceSource
  /** Such as the one that was just deleted. */
  excludedId?: string
  /** What has been written for it already. */
  draft?: ComposerDraft
}

/** Opens a new session, or one that nobody has written in: it is as good. */
export function useEmptySession(
  sessions: readonly AgentSession[],
  onOpen: (session: AgentSession) => void,
): (wanted: NewSession) => Promise<AgentSession | undefined> {
  const { createSession } = useSessionMutations()
  const { deleteSessions } = useAgentSessions()
  const findOpen = useOpenSessions()
  // No state: a second click comes before anything is drawn.
  const isCreating = useRef(false)
  return async ({ agentId, workspace, excludedId, draft }) => {
    if (isCreating.current) return undefined
    isCreating.current = true
    const endWriting = catchLetters()
    try {
      const candidates = sessions.filter(
        (session) => session.id !== excludedId && session.agentId === agentId && isIn(session, workspace),
      )
      const [unused, ...duplicates] = await findUnused(candidates)
      const session = unused ?? (await createSession({ agentId, name: '', workspace }))
      const text = endWriting()
      const written = draft ?? (text ? { text, tokens: [] } : undefined)
      if (written) keepDraft(buildAgentSessionTopicId(session.id), written)
      onOpen(session)
      // Folders of the user may have several beginnings.
      if (workspace.type === 'system' && duplicates.length > 0) {
        const open = await findOpen()
        const left = duplicates.filter(({ id }) => !open.has(id) && !isWrittenIn(id))
        if (left.length > 0) await deleteSessions(left.map(({ id }) => id))
      }
      return session
    } catch (error) {
      tellFailure(error, 'agent.session.create.error.failed', 'Failed to create empty agent session', {
        agentId,
      })
      return undefined
    } finally {
      endWriting()
      isCreating.current = false
    }
  }
}

const isIn = (session: AgentSession, source: AgentSessionWorkspaceSource) =>
  source.type === 'system' ? session.workspace.type === 'system' : session.workspaceId === source.workspaceId

const isWrittenIn = (sessionId: string) => hasDraft(buildAgentSessionTopicId(sessionId))

/** The newest first. */
async function findUnused(sessions: readonly AgentSession[]): Promise<AgentSession[]> {
  const untitled = sessions
    .filter(({ id, name }) => !name && !isWrittenIn(id))
    .toSorted((a, b) => compareResourceRecency(a.updatedAt, b.updatedAt))
    .slice(0, MOST_CHECKED)
  const areEmpty = await Promise.all(untitled.map(({ id }) => hasNoMessages(id)))
  return untitled.filter((_, index) => areEmpty[index])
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

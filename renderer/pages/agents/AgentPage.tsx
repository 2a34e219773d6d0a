import type { AgentSession } from '@shared/data/agent'
import { useCallback, useEffect, useState } from 'react'

import { useCommandHandler } from '@renderer/command'
import { AgentCreateWizard } from '@renderer/components/assistants/dialogs'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { useActiveSession, useAgentSessionAutoRenameSync, useAgents } from '@renderer/hooks/agents'
import { useQuery } from '@renderer/hooks/dataApi'
import { usePersistCache } from '@renderer/hooks/useCache'
import {
  ConversationPage,
  SingleConversation,
  useConversationEntry,
  useConversationPage,
} from '@renderer/shell/conversation-shell'
import { conversationRoutes } from '@renderer/shell/navigation/conversationRoute'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { resolveAgentEntrySessionId } from '@renderer/shell/sources/entryResolvers'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'
import { parseAgentRouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'
import { useWindowFrame } from '@renderer/shell/window/WindowFrame'

import { SessionHistory } from './sessions/SessionHistory'
import { AgentHome } from './AgentHome'
import { FeedbackLaunch } from './FeedbackLaunch'
import { useShownSession } from './openSessions'
import { SessionRightPaneProvider, SessionRightPaneShortcuts } from './rightPane/SessionRightPane'
import { SessionConversation } from './SessionConversation'
import { seedOf } from './sessions/SessionList'
import { SessionListMenu } from './sessions/SessionListMenu'
import { useSessionLists } from './sessions/useSessionLists'
import { type NewSession, useEmptySession } from './useEmptySession'

/** The sessions of agents and the one that is open, or one alone. */
export function AgentPage() {
  const { sessionId, view, intent } = useRouteSearch(parseAgentRouteSearch)
  useAgentSessionAutoRenameSync()
  const { mode } = useWindowFrame()
  if (intent === 'feedback') return <FeedbackLaunch sessionId={sessionId} />
  const isAlone = sessionId !== undefined && (view === 'message' || mode === 'window')
  return isAlone ? <SingleSession sessionId={sessionId} /> : <Sessions sessionId={sessionId} />
}

function SingleSession({ sessionId }: { sessionId: string }) {
  const { session, isGone, error, refetch } = useActiveSession(sessionId)
  return (
    <SessionRightPaneProvider session={session}>
      <SingleConversation
        isGone={isGone}
        error={error}
        onRetry={refetch}
        topRightTool={<SessionRightPaneShortcuts session={session} />}
      >
        {session && <OpenSession session={session} />}
      </SingleConversation>
    </SessionRightPaneProvider>
  )
}

const urlForSession = conversationRoutes.agents.urlForKey

function Sessions({ sessionId }: { sessionId: string | undefined }) {
  const source = useAgentSessions()
  const { agents, isLoading: areAgentsLoading } = useAgents()
  const [created, setCreated] = useState<AgentSession>()
  const { session, isGone, error, refetch } = useActiveSession(sessionId, [created, ...source.sessions])
  const [isCreateOpen, setIsCreateOpen] = useState(false)
  const navigate = useTabNavigate()
  const open = useCallback(
    (id: string | undefined) => navigate(id ? urlForSession(id) : '/app/agents'),
    [navigate],
  )
  // The list may not have read yet what was made a moment ago.
  const known = created && !source.sessions.some(({ id }) => id === created.id)
  const makeSession = useEmptySession(known ? [created, ...source.sessions] : source.sessions, (opened) => {
    setCreated(opened)
    open(opened.id)
  })
  const [leftId, setLeftId] = useState<string>()
  const createSession = async (wanted: NewSession) => {
    // Whoever writes on at once writes for the new one. An agent must not get it that is at work on something else.
    setLeftId(session?.name ? session.id : undefined)
    try {
      return await makeSession(wanted)
    } finally {
      setLeftId(undefined)
    }
  }
  const [lastWorkspace] = usePersistCache('ui.agent.last_used_workspace')
  const { data: workspaces, isLoading: areWorkspacesLoading } = useQuery('/agent-workspaces')
  // Its folder may have been removed since.
  const isLastThere =
    lastWorkspace?.type === 'user' && workspaces?.some(({ id }) => id === lastWorkspace.workspaceId)
  const workspace = isLastThere ? lastWorkspace : ({ type: 'system' } as const)
  const [lastAgentId, setLastAgentId] = usePersistCache('ui.agent.last_used_agent_id')
  const [, setLastId] = usePersistCache('ui.agent.last_used_session_id')
  const shownId = session?.id
  const shownAgentId = session?.agentId
  useEffect(() => {
    if (shownId) setLastId(shownId)
    if (shownAgentId) setLastAgentId(shownAgentId)
  }, [shownId, shownAgentId, setLastId, setLastAgentId])

  const page = useConversationPage(shownId, open, 'agent')
  const startSession = (like: NewSession | undefined = session && seedOf(session)) => {
    page.showConversation()
    if (like) return createSession(like)
    const agent = agents.find(({ id }) => id === lastAgentId) ?? agents[0]
    if (!agent) return setIsCreateOpen(true)
    return createSession({ agentId: agent.id, workspace })
  }
  useCommandHandler('topic.create', () => startSession())

  const isNowhere = sessionId === undefined || isGone
  useConversationEntry({
    isNowhere: isNowhere && !areAgentsLoading && !areWorkspacesLoading,
    async findEntry() {
      const id = await resolveAgentEntrySessionId()
      return id && urlForSession(id)
    },
    onNone: () => agents.length > 0 && startSession(),
  })

  const readError = source.error ?? source.refreshError
  const { list, resourcePane } = useSessionLists({
    session,
    onOpen: page.open,
    onNewSession: startSession,
    menu: (
      <SessionListMenu
        onCreateAgent={() => setIsCreateOpen(true)}
        onOpenHistory={page.toggleHistory}
        resourceMenuItems={page.resourceMenuItems}
      />
    ),
    failure: readError && <ReadFailure error={readError} onRetry={source.reload} className="shrink-0 p-2" />,
  })
  return (
    <div data-ui="agent.view" id="agent-page" className="contents">
      <SessionRightPaneProvider
        key={resourcePane ? 'right' : 'left'}
        session={session}
        resourcePane={resourcePane}
        present={page.isConversationShown}
      >
        <ConversationPage
          page={page}
          list={list}
          history={<SessionHistory {...page.historyProps} />}
          topRightTool={<SessionRightPaneShortcuts session={session} />}
          onStartWith={(agentId) => createSession({ agentId, workspace })}
          center={
            session ? (
              <div className="contents" inert={leftId === session.id}>
                <OpenSession session={session} />
              </div>
            ) : error && !isGone ? (
              <ReadFailure error={error} onRetry={refetch} />
            ) : (
              isNowhere &&
              !areAgentsLoading && (
                <AgentHome onChoose={(agentId, draft) => createSession({ agentId, workspace, draft })} />
              )
            )
          }
        />
      </SessionRightPaneProvider>
      <AgentCreateWizard
        open={isCreateOpen}
        onOpenChange={setIsCreateOpen}
        onCreated={({ id }) => void createSession({ agentId: id, workspace: { type: 'system' } })}
      />
    </div>
  )
}

function OpenSession({ session }: { session: AgentSession }) {
  useShownSession(session.id)
  useTabSelfVisuals({ title: session.name, titleKey: 'agent.session.new', appId: 'agents' })
  return <SessionConversation key={session.id} session={session} />
}

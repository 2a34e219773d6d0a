import type { AgentSession } from '@shared/data/agent'
import { BotIcon } from 'lucide-react'
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Button, toast } from '@renderer/components/kit'
import { AgentCreateWizard } from '@renderer/components/resource-dialogs'
import { ConversationSidebarToggleButton } from '@renderer/components/resource-list'
import { useActiveSession, useAgentSessionAutoRenameSync, useAgents } from '@renderer/hooks/agents'
import { usePersistCache } from '@renderer/hooks/useCache'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessage } from '@renderer/services/errors'
import {
  ConversationShell,
  ConversationTopBarPortalHost,
  RightPanelViewport,
  useConversationCenterSurface,
  useConversationShellPaneState,
} from '@renderer/shell/conversation-shell'
import { conversationRoutes } from '@renderer/shell/navigation/conversationRoute'
import { useCloseCurrentTab } from '@renderer/shell/navigation/useCloseCurrentTab'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { resolveAgentEntrySessionId } from '@renderer/shell/sources/entryResolvers'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'
import { parseAgentRouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'
import { useWindowFrame } from '@renderer/shell/window/WindowFrame'

import { SessionHistory } from '../history/SessionHistory'
import { SessionRightPaneProvider, SessionRightPaneShortcuts } from './rightPane/SessionRightPane'
import { SessionConversation } from './SessionConversation'
import { seedOf, SessionList } from './sessions/SessionList'
import { SessionListMenu } from './sessions/SessionListMenu'
import { type NewSession, useEmptySession } from './useEmptySession'

/** The sessions of agents and the one that is open, or one alone. */
export function AgentPage() {
  const { sessionId, view } = useRouteSearch(parseAgentRouteSearch)
  useAgentSessionAutoRenameSync()
  const { mode } = useWindowFrame()
  const isAlone = sessionId !== undefined && (view === 'message' || mode === 'window')
  return isAlone ? <SingleSession sessionId={sessionId} /> : <Sessions sessionId={sessionId} />
}

function SingleSession({ sessionId }: { sessionId: string }) {
  const { session, isGone, error, refetch } = useActiveSession(sessionId)
  const close = useCloseCurrentTab()
  useEffect(() => {
    if (isGone) close()
  }, [isGone, close])
  return (
    <SessionRightPaneProvider session={session}>
      <ConversationShell
        topBar={<ConversationTopBarPortalHost />}
        topRightTool={<SessionRightPaneShortcuts />}
        showTopRightToolWhenPaneOpen
        rightPane={<RightPanelViewport />}
        center={
          session ? (
            <OpenSession session={session} />
          ) : (
            error && !isGone && <ReadFailure error={error} onRetry={refetch} />
          )
        }
      />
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
  const createSession = useEmptySession(known ? [created, ...source.sessions] : source.sessions, (opened) => {
    setCreated(opened)
    open(opened.id)
  })
  const [lastWorkspace] = usePersistCache('ui.agent.last_used_workspace')
  const [lastAgentId, setLastAgentId] = usePersistCache('ui.agent.last_used_agent_id')
  const [, setLastId] = usePersistCache('ui.agent.last_used_session_id')
  const shownId = session?.id
  const shownAgentId = session?.agentId
  useEffect(() => {
    if (shownId) setLastId(shownId)
    if (shownAgentId) setLastAgentId(shownAgentId)
  }, [shownId, shownAgentId, setLastId, setLastAgentId])

  const startSession = (like: NewSession | undefined = session && seedOf(session)) => {
    if (like) return createSession(like)
    const agent = agents.find(({ id }) => id === lastAgentId) ?? agents[0]
    if (!agent) return setIsCreateOpen(true)
    return createSession({ agentId: agent.id, workspace: lastWorkspace ?? { type: 'system' } })
  }

  const isNowhere = sessionId === undefined || isGone
  const enter = useEffectEvent(async (isWanted: () => boolean) => {
    try {
      const id = await resolveAgentEntrySessionId()
      if (id && isWanted()) navigate(urlForSession(id), { replace: true })
    } catch (failure) {
      toast.error(formatErrorMessage(failure))
    }
  })
  useEffect(() => {
    if (!isNowhere) return
    let isWanted = true
    void enter(() => isWanted)
    return () => {
      isWanted = false
    }
  }, [isNowhere])

  const [isListShown, setIsListShown] = usePreference('topic.tab.show')
  const pane = useConversationShellPaneState({
    persistedPaneOpen: isListShown,
    // The setter has told of a failure in the log, and the list shows what is stored.
    setPersistedPaneOpen: (isOpen) => void setIsListShown(isOpen).catch(() => {}),
  })
  const surface = useConversationCenterSurface({ conversationKey: shownId ?? '' })
  const sidebarToggle = (
    <ConversationSidebarToggleButton
      sidebarOpen={pane.shellPaneOpen}
      onSidebarToggle={pane.toggleShellPane}
      tooltipPlacement="bottom"
    />
  )
  const readError = source.error ?? source.refreshError
  return (
    <div data-ui="agent.view" id="agent-page" className="contents">
      <SessionRightPaneProvider session={session}>
        <ConversationShell
          topRightTool={<SessionRightPaneShortcuts />}
          showTopRightToolWhenPaneOpen
          rightPane={<RightPanelViewport />}
          pane={
            <SessionList
              activeId={shownId}
              onOpen={open}
              onNewSession={startSession}
              headerActions={
                <SessionListMenu
                  onCreateAgent={() => setIsCreateOpen(true)}
                  onOpenHistory={surface.toggleHistory}
                />
              }
              failure={
                readError && (
                  <ReadFailure error={readError} onRetry={source.reload} className="shrink-0 p-2" />
                )
              }
            />
          }
          paneOpen={pane.shellPaneOpen}
          onPaneCollapse={() => pane.setShellPaneOpen(false)}
          onPaneAutoCollapseChange={pane.handlePaneAutoCollapseChange}
          topBar={<ConversationTopBarPortalHost>{sidebarToggle}</ConversationTopBarPortalHost>}
          center={
            surface.historyActive ? (
              <SessionHistory
                activeId={shownId}
                onShow={open}
                onOpen={(id) => {
                  surface.closeSurface()
                  open(id)
                }}
                onClose={surface.closeSurface}
              />
            ) : session ? (
              <OpenSession session={session} />
            ) : error && !isGone ? (
              <ReadFailure error={error} onRetry={refetch} />
            ) : (
              isNowhere &&
              !areAgentsLoading && (
                <Welcome
                  hasAgents={agents.length > 0}
                  onStart={() => void startSession()}
                  onCreateAgent={() => setIsCreateOpen(true)}
                />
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

interface WelcomeProps {
  hasAgents: boolean
  onStart: () => void
  onCreateAgent: () => void
}

function Welcome({ hasAgents, onStart, onCreateAgent }: WelcomeProps) {
  const { t } = useTranslation()
  return (
    <div className="flex h-full flex-col items-center justify-center gap-4 p-8 text-center">
      <BotIcon aria-hidden size={32} className="text-icon" />
      <p className="max-w-md text-sm text-muted-foreground">{t('agent.welcome')}</p>
      <div className="flex gap-2">
        {hasAgents && <Button onClick={onStart}>{t('agent.session.new')}</Button>}
        <Button variant={hasAgents ? 'outline' : 'default'} onClick={onCreateAgent}>
          {t('library.create_menu.create', { type: t('library.type.agent') })}
        </Button>
      </div>
    </div>
  )
}

function OpenSession({ session }: { session: AgentSession }) {
  const { t } = useTranslation()
  useTabSelfVisuals({ title: session.name || t('agent.session.new'), appId: 'agents' })
  return <SessionConversation key={session.id} session={session} />
}

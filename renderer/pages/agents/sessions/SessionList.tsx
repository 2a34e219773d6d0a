import type { AgentSession } from '@shared/data/agent'
import { SquarePenIcon } from 'lucide-react'
import { type ReactNode, useCallback, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { ResourceListMoreButton } from '@renderer/components/resource-actions'
import {
  type ResourceGroup,
  ResourceList,
  TIME_BUCKET_LABEL_KEYS,
  useToday,
} from '@renderer/components/resource-list'
import {
  createSessionDisplayGroupResolver,
  createSessionWorkdirDisplayMaps,
  getAgentIdFromGroupId,
  PINNED_GROUP_ID,
  sortSessionsForDisplayGroups,
} from '@renderer/components/session-list'
import { pinnedFirst } from '@renderer/components/resource-selector'
import { useAgents } from '@renderer/hooks/agents'
import { useQuery } from '@renderer/hooks/dataApi'
import { usePins } from '@renderer/hooks/pins'
import { useLatest } from '@renderer/hooks/useLatest'
import { usePreference } from '@renderer/hooks/usePreference'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

import type { NewSession } from '../useEmptySession'
import { SessionRow, type SessionRowActions } from './SessionRow'
import { useGroupMenu } from './useGroupMenu'
import { runSessionAction, useSessionMenu } from './useSessionMenu'

type ListedSession = AgentSession & { pinned: boolean }

interface SessionListProps {
  activeId: string | undefined
  /** Without one the last session is gone. */
  onOpen: (sessionId: string | undefined) => void
  onNewSession: (like?: NewSession) => unknown
  headerActions?: ReactNode
  failure?: ReactNode
}

const idOf = ({ id }: AgentSession) => id

/** All sessions, below their folders, their agents or the days on which something last happened in them. */
export function SessionList({ activeId, onOpen, onNewSession, headerActions, failure }: SessionListProps) {
  const { t } = useTranslation()
  const menu = useSessionMenu()
  const { sessions, groupBy, isByTime, agents, workdirDisplay } = useGroupedSessions()
  const groupMenu = useGroupMenu((removedIds) => {
    if (!activeId || !removedIds.includes(activeId)) return
    onOpen(sessions.find(({ id }) => !removedIds.includes(id))?.id)
  })
  const getGroupActions = (groupId: string) => {
    const agent = agents.find(({ id }) => id === getAgentIdFromGroupId(groupId))
    if (agent) return groupMenu.ofAgent(agent)
    const workspaceId = workdirDisplay.workspaceIdByGroupId.get(groupId)
    if (!workspaceId) return []
    const { pathByGroupId, labelByGroupId } = workdirDisplay
    return groupMenu.ofFolder(
      workspaceId,
      pathByGroupId.get(groupId) ?? '',
      labelByGroupId.get(groupId) ?? '',
    )
  }

  const leaveRemoved = (gone: AgentSession) => () => {
    if (gone.id !== activeId) return undefined
    const siblings = sessions.filter(({ agentId }) => agentId === gone.agentId)
    const index = siblings.findIndex(({ id }) => id === gone.id)
    const next = siblings[index + 1] ?? siblings[index - 1]
    if (next || !gone.agentId) return onOpen(next?.id)
    return onNewSession({ ...seedOf(gone)!, excludedId: gone.id })
  }
  const latest = useLatest({ menu, leaveRemoved, sessions, groupBy, onNewSession, getGroupActions })
  const actions = useMemo<SessionRowActions>(
    () => ({
      getActions: (session, startRename) =>
        latest.current.menu.getActions(session, {
          startRename,
          onRemoved: latest.current.leaveRemoved(session),
        }),
      remove: (session) => latest.current.menu.remove(session, latest.current.leaveRemoved(session)),
    }),
    [latest],
  )
  const renderSession = useCallback(
    (session: ListedSession) => <SessionRow session={session} actions={actions} />,
    [actions],
  )
  const nameOf = useCallback((session: AgentSession) => session.name || t('agent.session.new'), [t])
  const getGroupHeaderAction = useCallback(
    ({ id, label }: ResourceGroup) => {
      if (id === PINNED_GROUP_ID) return null
      const like = () => {
        const { sessions: listed, groupBy: groupOf } = latest.current
        const first = listed.find((session) => session.agentId && groupOf(session)?.id === id)
        return first && seedOf(first)
      }
      return (
        <>
          {label && (
            <ResourceListMoreButton
              name={label}
              getActions={() => latest.current.getGroupActions(id)}
              onAction={runSessionAction}
            />
          )}
          <ResourceList.GroupHeaderActionButton
            aria-label={`${t('agent.session.new')}: ${label}`}
            title={t('agent.session.new')}
            onClick={() => latest.current.onNewSession(like())}
          >
            <SquarePenIcon aria-hidden />
          </ResourceList.GroupHeaderActionButton>
        </>
      )
    },
    [latest, t],
  )
  return (
    <ResourceList.Provider
      variant="session"
      items={sessions}
      getItemId={idOf}
      getItemLabel={nameOf}
      groupBy={groupBy}
      selectedId={activeId}
      getGroupHeaderAction={isByTime ? undefined : getGroupHeaderAction}
      onSelectItem={onOpen}
      onRename={menu.rename}
    >
      <nav data-ui="agents.session-list" aria-label={t('agent.session.list')} className="group/list h-full">
        <ResourceList.Frame>
          <div className="flex h-(--navbar-height) shrink-0 items-center gap-0.5 px-2">
            <ResourceList.Search
              aria-label={t('history.records.search.sessions')}
              placeholder={t('history.records.search.sessions')}
            />
            {headerActions}
            <ResourceList.HeaderActionButton
              aria-label={t('agent.session.new')}
              title={t('agent.session.new')}
              onClick={() => onNewSession()}
            >
              <SquarePenIcon aria-hidden />
            </ResourceList.HeaderActionButton>
          </div>
          <div className="min-h-0 flex-1">
            <ResourceList.Body
              renderItem={renderSession}
              ariaLabel={t('agent.session.list')}
              emptyFallback={
                <p className="px-4 py-2 text-sm text-muted-foreground">
                  {t(sessions.length ? 'common.no_results' : 'agent.session.empty.title')}
                </p>
              }
            />
          </div>
          {failure}
        </ResourceList.Frame>
      </nav>
    </ResourceList.Provider>
  )
}

/** What a new session beside this one has. */
export function seedOf({ agentId, workspace }: AgentSession): NewSession | undefined {
  if (!agentId) return undefined
  return {
    agentId,
    workspace: workspace.type === 'system' ? { type: 'system' } : { type: 'user', workspaceId: workspace.id },
  }
}

function useGroupedSessions() {
  const { t } = useTranslation()
  const today = useToday()
  const { sessions: stored, pinIdBySessionId } = useAgentSessions()
  const { agents } = useAgents()
  const { pinnedIds } = usePins('agent')
  const { data: workspaces } = useQuery('/agent-workspaces')
  const [mode] = usePreference('ui.session_list.display_mode')
  return useMemo(() => {
    const listed = stored.map((session) => ({ ...session, pinned: pinIdBySessionId.has(session.id) }))
    const workdirDisplay = createSessionWorkdirDisplayMaps(listed, workspaces ?? [])
    const display = { mode, now: today, workdirDisplay }
    const groupBy = createSessionDisplayGroupResolver({
      ...display,
      agentById: new Map(agents.map((agent) => [agent.id, agent])),
      labels: {
        pinned: t('common.pinned'),
        time: {
          today: t(TIME_BUCKET_LABEL_KEYS.today),
          yesterday: t(TIME_BUCKET_LABEL_KEYS.yesterday),
          'this-week': t(TIME_BUCKET_LABEL_KEYS['this-week']),
          earlier: t(TIME_BUCKET_LABEL_KEYS.earlier),
        },
        agent: { unknown: t('agent.session.group.unknown_agent') },
        workdir: { none: t('agent.session.group.no_workdir') },
      },
    })
    return {
      isByTime: mode === 'time',
      agents,
      workdirDisplay,
      groupBy,
      sessions: sortSessionsForDisplayGroups(listed, {
        ...display,
        agentRankById: new Map(pinnedFirst(agents, pinnedIds).map(({ id }, index) => [id, index])),
      }),
    }
  }, [stored, pinIdBySessionId, agents, pinnedIds, workspaces, mode, today, t])
}

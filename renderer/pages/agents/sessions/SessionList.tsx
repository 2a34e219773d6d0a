import { type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'
import type { AgentChannel } from '@shared/data/channel'
import { SquarePenIcon } from 'lucide-react'
import { type ReactNode, useCallback, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { ResourceListMoreButton } from '@renderer/components/action-menus'
import {
  compareResourceRecency,
  type ResourceGroup,
  ResourceList,
  TIME_BUCKET_LABEL_KEYS,
  useToday,
  withSoleGroupLabelHidden,
} from '@renderer/components/conversation-list'
import {
  createSessionDisplayGroupResolver,
  createSessionWorkdirDisplayMaps,
  getAgentIdFromGroupId,
  PINNED_GROUP_ID,
  sortSessionsForDisplayGroups,
} from '@renderer/components/session-list'
import { CHANNEL_TYPE_ICONS, renderAgentEntityIcon } from '@renderer/components/entity-icon'
import { pinnedFirst } from '@renderer/components/assistants/selector'
import { useAgents } from '@renderer/hooks/agents'
import { useChannels } from '@renderer/hooks/channels/useChannels'
import { useQuery } from '@renderer/hooks/dataApi'
import { usePins } from '@renderer/hooks/pins'
import { useLatest } from '@renderer/hooks/useLatest'
import { usePreference } from '@renderer/hooks/usePreference'
import { labelled } from '@renderer/i18n/formats'
import {
  ConversationList,
  ConversationRow,
  type ConversationRowActions,
} from '@renderer/shell/conversation-shell'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

import type { NewSession } from '../useEmptySession'
import { useGroupMenu } from './useGroupMenu'
import { useSessionMenu } from './useSessionMenu'
import { useSessionMoves } from './useSessionMoves'

type ListedSession = AgentSession & { pinned: boolean }

interface SessionListProps {
  sessions: readonly AgentSession[]
  activeId: string | undefined
  /** Without one the last session is gone. */
  onOpen: (sessionId: string | undefined) => void
  onNewSession: (like?: NewSession) => unknown
  /** Several went away at once. */
  onRemoved: (sessionIds: readonly string[]) => void
  headerActions?: ReactNode
  failure?: ReactNode
}

const idOf = ({ id }: AgentSession) => id

/** All sessions, below their folders, their agents or the days on which something last happened in them. */
export function SessionList({
  sessions: stored,
  activeId,
  onOpen,
  onNewSession,
  onRemoved,
  headerActions,
  failure,
}: SessionListProps) {
  const { t } = useTranslation()
  const menu = useSessionMenu()
  const { sessions: inPlace, drop } = useSessionMoves(stored)
  const { sessions, groupBy, mode, agents, workdirDisplay, isArranging } = useGroupedSessions(inPlace)
  const groupMenu = useGroupMenu(onRemoved)
  const agentOf = useCallback(
    (groupId: string) => agents.find(({ id }) => id === getAgentIdFromGroupId(groupId)),
    [agents],
  )
  const workspaceIdOf = (groupId: string) => workdirDisplay.workspaceIdByGroupId.get(groupId)
  const canMoveGroup = (groupId: string) => Boolean(agentOf(groupId) ?? workspaceIdOf(groupId))
  const getGroupActions = (groupId: string) => {
    const agent = agentOf(groupId)
    if (agent) return groupMenu.ofAgent(agent)
    const workspaceId = workspaceIdOf(groupId)
    if (!workspaceId) return []
    const { pathByGroupId, labelByGroupId } = workdirDisplay
    return groupMenu.ofFolder(
      workspaceId,
      pathByGroupId.get(groupId) ?? '',
      labelByGroupId.get(groupId) ?? '',
    )
  }

  const sessionsIn = (groupId: string) => sessions.filter((session) => groupBy(session)?.id === groupId)
  /** As the newest session there; none where its agent is gone. */
  const seedOfGroup = (groupId: string) => {
    const [newest] = sessionsIn(groupId).toSorted((a, b) => compareResourceRecency(a.updatedAt, b.updatedAt))
    return newest && agents.some(({ id }) => id === newest.agentId) ? seedOf(newest) : undefined
  }

  const leaveRemoved = (gone: AgentSession) => () => {
    if (gone.id !== activeId) return undefined
    const siblings = sessions.filter(({ agentId }) => agentId === gone.agentId)
    const index = siblings.findIndex(({ id }) => id === gone.id)
    const next = siblings[index + 1] ?? siblings[index - 1]
    if (next || !gone.agentId) return onOpen(next?.id)
    return onNewSession({ ...seedOf(gone)!, excludedId: gone.id })
  }
  const latest = useLatest({ menu, leaveRemoved, seedOfGroup, onNewSession, getGroupActions })
  const actions = useMemo<ConversationRowActions<AgentSession>>(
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
  const { channels } = useChannels()
  const nameOf = useCallback((session: AgentSession) => session.name || t('agent.session.new'), [t])
  const renderSession = useCallback(
    (session: ListedSession) => (
      <ConversationRow
        item={session}
        name={nameOf(session)}
        topicId={buildAgentSessionTopicId(session.id)}
        leading={<ChannelIcon channel={channels.find(({ sessionId }) => sessionId === session.id)} />}
        actions={actions}
      />
    ),
    [nameOf, channels, actions],
  )
  const { iconType } = groupMenu
  const getGroupHeaderIcon = useCallback(
    ({ id }: ResourceGroup) => {
      const agent = agentOf(id)
      return agent && renderAgentEntityIcon(iconType, agent)
    },
    [agentOf, iconType],
  )
  const getGroupHeaderAction = useCallback(
    ({ id, label }: ResourceGroup) => {
      if (id === PINNED_GROUP_ID) return null
      return (
        <>
          {latest.current.getGroupActions(id).length > 0 && (
            <ResourceListMoreButton name={label} getActions={() => latest.current.getGroupActions(id)} />
          )}
          {latest.current.seedOfGroup(id) && (
            <ResourceList.GroupHeaderActionButton
              aria-label={labelled(t('agent.session.new'), label)}
              title={t('agent.session.new')}
              onClick={() => latest.current.onNewSession(latest.current.seedOfGroup(id))}
            >
              <SquarePenIcon aria-hidden />
            </ResourceList.GroupHeaderActionButton>
          )}
        </>
      )
    },
    [latest, t],
  )
  return (
    <ConversationList
      name="agents.session-list"
      label={t('agent.session.list')}
      searchLabel={t('history.records.search.sessions')}
      emptyText={t('agent.session.empty.title')}
      isArranging={isArranging}
      buttons={
        <>
          {headerActions}
          <ResourceList.HeaderActionButton
            aria-label={t('agent.session.new')}
            title={t('agent.session.new')}
            onClick={() => onNewSession()}
          >
            <SquarePenIcon aria-hidden />
          </ResourceList.HeaderActionButton>
        </>
      }
      failure={failure}
      variant="session"
      items={sessions}
      getItemId={idOf}
      getItemLabel={nameOf}
      groupBy={groupBy}
      selectedId={activeId}
      getGroupHeaderIcon={mode === 'agent' ? getGroupHeaderIcon : undefined}
      getGroupHeaderAction={mode === 'time' ? undefined : getGroupHeaderAction}
      onSelectItem={onOpen}
      onRename={menu.rename}
      renderItem={renderSession}
      drag={{
        draggable: mode !== 'time',
        dragCapabilities: { groups: true },
        canDragItem: (session) => !session.pinned,
        // Who works in a session, and where, can't be changed by moving it.
        canDropItem: ({ sourceGroupId, overGroupId }) => sourceGroupId === overGroupId,
        canDragGroup: ({ id }) => canMoveGroup(id),
        canDropGroup: ({ overGroup }) => canMoveGroup(overGroup.id),
        onMove: (payload) => drop(payload, sessionsIn, workspaceIdOf),
      }}
    />
  )
}

/** The session goes on in a chat elsewhere. */
function ChannelIcon({ channel }: { channel: AgentChannel | undefined }) {
  const Icon = channel && CHANNEL_TYPE_ICONS[channel.type]
  if (!Icon) return null
  return (
    <span role="img" aria-label={channel.name} title={channel.name} className="shrink-0 text-icon">
      <Icon size={14} />
    </span>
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

function useGroupedSessions(stored: readonly AgentSession[]) {
  const { t } = useTranslation()
  const today = useToday()
  const { pinIdBySessionId } = useAgentSessions()
  const { agents, isLoading: areAgentsLoading } = useAgents()
  const { pinnedIds, isLoading: arePinsLoading } = usePins('agent')
  const { data: workspaces, isLoading: areWorkspacesLoading } = useQuery('/agent-workspaces')
  const [mode] = usePreference('ui.session_list.display_mode')
  const [position] = usePreference('ui.session_list.position')
  const arranged = useMemo(() => {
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
      mode,
      agents,
      workdirDisplay,
      // Beside the list of agents their names say nothing new.
      groupBy: mode === 'agent' && position === 'right' ? withSoleGroupLabelHidden(groupBy, listed) : groupBy,
      sessions: sortSessionsForDisplayGroups(listed, {
        ...display,
        agentRankById: new Map(pinnedFirst(agents, pinnedIds).map(({ id }, index) => [id, index])),
      }),
    }
  }, [stored, pinIdBySessionId, agents, pinnedIds, workspaces, mode, position, today, t])
  return { ...arranged, isArranging: areAgentsLoading || arePinsLoading || areWorkspacesLoading }
}

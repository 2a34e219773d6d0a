import { BotIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { AgentSelector } from '@renderer/components/assistants/selector'
import { compareResourceRecency } from '@renderer/components/conversation-list'
import { renderAgentEntityIcon } from '@renderer/components/entity-icon'
import { useAgents, useAgentSessionStreamStatuses } from '@renderer/hooks/agents'
import { useForgetConversations } from '@renderer/shell/navigation/useForgetConversations'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

import { useSessionMenu } from './useSessionMenu'
import type { HistoryRecord } from '../../history/historyRecord'
import { type HistoryPlace, HistoryRecords } from '../../history/HistoryRecords'

const UNKNOWN_SOURCE_ID = 'unknown'

/** The sessions of all agents. */
export function SessionHistory(place: HistoryPlace) {
  const { t } = useTranslation()
  const menu = useSessionMenu()
  const { sessions, togglePin, deleteSessions, isLoadingAll } = useAgentSessions()
  const forget = useForgetConversations('agents')
  const records = useSessionRecords()
  const hasUnknown = records.some(({ source }) => source.id === UNKNOWN_SOURCE_ID)
  const unknown = { id: UNKNOWN_SOURCE_ID, name: t('agent.session.group.unknown_agent') }
  const remove = async (ids: string[]) => {
    await deleteSessions(ids)
    forget(ids)
  }
  return (
    <HistoryRecords
      {...place}
      isLoading={isLoadingAll}
      records={records}
      searchPlaceholder={t('history.records.search.sessions')}
      statusOptions={['running', 'completed', 'failed'].map((value) => ({
        value,
        label: t(`history.records.status.${value}`),
      }))}
      onTogglePin={togglePin}
      deletion={{
        getTitle: (count) => t('agent.session.delete_many', { count }),
        content: t('agent.session.delete.content'),
        run: remove,
      }}
      getActions={(id, onRemoved) => {
        const session = sessions.find((candidate) => candidate.id === id)
        return session ? menu.getActions(session, { onRemoved }) : []
      }}
      sourceLabels={{ any: t('history.records.filter.selectAgent'), unknown: t('common.agent') }}
      renderSourceSelector={(selector) => (
        <AgentSelector {...selector} extraItems={hasUnknown ? [unknown] : []} canCreate={false} align="end" />
      )}
    />
  )
}

function useSessionRecords(): HistoryRecord[] {
  const { t } = useTranslation()
  const { agents } = useAgents()
  const { sessions, pinIdBySessionId } = useAgentSessions()
  const streams = useAgentSessionStreamStatuses(useMemo(() => sessions.map(({ id }) => id), [sessions]))
  return useMemo(() => {
    const sources = new Map(
      agents.map((agent) => [
        agent.id,
        { id: agent.id, label: agent.name, icon: renderAgentEntityIcon('emoji', agent) },
      ]),
    )
    const unknown = {
      id: UNKNOWN_SOURCE_ID,
      label: t('agent.session.group.unknown_agent'),
      icon: <BotIcon aria-hidden size={16} className="text-icon" />,
    }
    return sessions
      .map(({ id, name, updatedAt, agentId }) => {
        const stream = streams.get(id)
        return {
          id,
          title: name || t('agent.session.new'),
          updatedAt,
          isPinned: pinIdBySessionId.has(id),
          source: sources.get(agentId ?? '') ?? unknown,
          status: stream?.isPending ? 'running' : stream?.status === 'error' ? 'failed' : 'completed',
        }
      })
      .toSorted((a, b) => compareResourceRecency(a.updatedAt, b.updatedAt))
  }, [sessions, pinIdBySessionId, agents, streams, t])
}

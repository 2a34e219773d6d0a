import { BotIcon, ChevronDownIcon, XIcon } from 'lucide-react'
import { type ReactNode, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { renderAgentEntityIcon } from '@renderer/components/entity-icon'
import { Button, popup, toast } from '@renderer/components/kit'
import { compareResourceRecency } from '@renderer/components/resource-list'
import { AgentSelector } from '@renderer/components/resource-selector'
import { useAgents, useAgentSessionStreamStatuses } from '@renderer/hooks/agents'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { useAgentSessions } from '@renderer/shell/sources/ResourceViewSourceProvider'

import { useSessionMenu } from '../agents/sessions/useSessionMenu'
import { findRecordAfterDeletion, type HistoryRecord } from './historyRecords'
import { HistoryRecords } from './HistoryRecords'

const UNKNOWN_SOURCE_ID = 'unknown'

interface SessionHistoryProps {
  activeId: string | undefined
  /** Stays with the history when a session goes away. */
  onShow: (sessionId: string | undefined) => void
  onOpen: (sessionId: string) => void
  onClose: () => void
  toolbarLeading?: ReactNode
}

/** The sessions of all agents. */
export function SessionHistory({ activeId, onShow, ...view }: SessionHistoryProps) {
  const { t } = useTranslation()
  const menu = useSessionMenu()
  const { sessions, togglePin, deleteSessions, isLoadingAll } = useAgentSessions()
  const records = useSessionRecords()
  const tell = (error: unknown) =>
    void toast.error(formatErrorMessageWithPrefix(error, t('chat.message.actions.failed')))
  const showAfter = (deletedIds: string[]) => {
    if (activeId && deletedIds.includes(activeId)) {
      onShow(findRecordAfterDeletion(records, deletedIds, activeId)?.id)
    }
  }
  const remove = async (ids: string[]): Promise<boolean> => {
    const isSure = await popup.confirm({
      title: t('agent.session.delete_many', { count: ids.length }),
      content: t('agent.session.delete.content'),
      okText: t('common.delete'),
      okButtonProps: { danger: true },
    })
    if (!isSure) return false
    try {
      await deleteSessions(ids)
      showAfter(ids)
      return true
    } catch (error) {
      tell(error)
      return false
    }
  }
  return (
    <HistoryRecords
      {...view}
      isLoading={isLoadingAll}
      records={records}
      activeId={activeId}
      searchPlaceholder={t('history.records.search.sessions')}
      statusOptions={['running', 'completed', 'failed'].map((value) => ({
        value,
        label: t(`history.records.status.${value}`),
      }))}
      onTogglePin={(id) => togglePin(id).catch(tell)}
      onDelete={remove}
      getActions={(id) => {
        const session = sessions.find((candidate) => candidate.id === id)
        return session ? menu.getActions(session, { onRemoved: () => showAfter([id]) }) : []
      }}
      renderSourceFilter={(sourceId, onChange) => {
        const source = records.find((record) => record.source.id === sourceId)?.source
        return (
          <span className="flex shrink-0 items-center">
            <AgentSelector
              value={sourceId}
              canCreate={false}
              align="end"
              onChange={onChange}
              trigger={
                <Button variant="ghost" size="sm" className="max-w-48 font-normal">
                  {source?.icon}
                  <span className="truncate">{source?.label ?? t('history.records.filter.selectAgent')}</span>
                  <ChevronDownIcon aria-hidden size={14} className="text-icon" />
                </Button>
              }
            />
            {sourceId && (
              <Button
                variant="ghost"
                size="icon-sm"
                aria-label={t('common.clear')}
                onClick={() => onChange(undefined)}
              >
                <XIcon aria-hidden />
              </Button>
            )}
          </span>
        )
      }}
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

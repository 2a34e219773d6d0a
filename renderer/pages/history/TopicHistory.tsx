import type { Topic } from '@shared/data/topic'
import { BotIcon, ChevronDownIcon, XIcon } from 'lucide-react'
import { type ReactNode, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { dropDraft } from '@renderer/components/composer/drafts'
import { renderAssistantEntityIcon } from '@renderer/components/entity-icon'
import { Button, popup, toast } from '@renderer/components/kit'
import { compareResourceRecency } from '@renderer/components/resource-list'
import { AssistantSelector } from '@renderer/components/resource-selector'
import { useAssistants } from '@renderer/hooks/assistants'
import { usePins } from '@renderer/hooks/pins'
import { useTopicMutations } from '@renderer/hooks/topics'
import { usePreference } from '@renderer/hooks/usePreference'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { formatErrorMessage, formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'

import { useTopicMenu } from '../chat/topics/useTopicMenu'
import { findRecordAfterDeletion, type HistoryRecord } from './historyRecords'
import { HistoryRecords } from './HistoryRecords'

const logger = loggerService.withContext('TopicHistory')

const UNLINKED_SOURCE_ID = 'unlinked'

interface TopicHistoryProps {
  topics: readonly Topic[]
  activeId: string | undefined
  isLoading: boolean
  /** Stays with the history when a topic goes away. */
  onShow: (topicId: string | undefined) => void
  onOpen: (topicId: string) => void
  onClose: () => void
  toolbarLeading?: ReactNode
}

/** The chats of all assistants. */
export function TopicHistory({ topics, activeId, onShow, ...view }: TopicHistoryProps) {
  const { t } = useTranslation()
  const menu = useTopicMenu()
  const { batchUpdateTopics, refreshTopics } = useTopicMutations()
  const { pinnedIds, togglePinSoon } = usePins('topic')
  const records = useHistoryRecords(topics, pinnedIds)
  const hasUnlinked = records.some(({ source }) => source.id === UNLINKED_SOURCE_ID)
  const unlinked = { id: UNLINKED_SOURCE_ID, name: t('chat.topics.group.unknown_assistant') }

  const tell = (error: unknown) =>
    void toast.error(formatErrorMessageWithPrefix(error, t('chat.message.actions.failed')))
  const togglePin = (id: string) => togglePinSoon(id).catch(tell)
  const showAfter = (deletedIds: string[]) => {
    if (activeId && deletedIds.includes(activeId)) {
      onShow(findRecordAfterDeletion(records, deletedIds, activeId)?.id)
    }
  }

  const remove = async (ids: string[]): Promise<boolean> => {
    const isSure = await popup.confirm({
      title: t('history.records.delete_title', { count: ids.length }),
      content: t('history.records.delete_content'),
      okText: t('common.delete'),
      okButtonProps: { danger: true },
    })
    if (!isSure) return false
    try {
      await dataApiService.delete('/topics', { query: { ids } })
      for (const id of ids) dropDraft(id)
      showAfter(ids)
      await refreshTopics()
      return true
    } catch (error) {
      tell(error)
      return false
    }
  }
  const move = async (ids: string[], assistantId: string) => {
    const results = await batchUpdateTopics(ids.map((id) => ({ id, dto: { assistantId } })))
    const failures = results.filter((result) => result.status === 'rejected')
    const [total, failed] = [ids.length, failures.length]
    if (!failed) return toast.success(t('history.records.bulkMoveTopics.success', { count: total }))
    logger.error('Failed to bulk move topics from history records', { ids, assistantId, failures })
    return failed < total
      ? toast.warning(
          t('history.records.bulkMoveTopics.partialSuccess', { failed, total, moved: total - failed }),
        )
      : toast.error(formatErrorMessage(failures[0]!.reason) || t('history.records.bulkMoveTopics.error'))
  }

  return (
    <HistoryRecords
      {...view}
      records={records}
      activeId={activeId}
      searchPlaceholder={t('history.records.search.topics')}
      onTogglePin={togglePin}
      onDelete={remove}
      getActions={(id) => {
        const topic = topics.find((candidate) => candidate.id === id)
        if (!topic) return []
        return menu.getActions(topic, {
          isPinned: pinnedIds.includes(id),
          togglePin: () => togglePin(id),
          onRemoved: () => showAfter([id]),
        })
      }}
      renderSourceFilter={(sourceId, onChange) => {
        const source = records.find((record) => record.source.id === sourceId)?.source
        return (
          <span className="flex shrink-0 items-center">
            <AssistantSelector
              value={sourceId}
              extraItems={hasUnlinked ? [unlinked] : []}
              canCreate={false}
              align="end"
              onChange={onChange}
              trigger={
                <Button variant="ghost" size="sm" className="max-w-48 font-normal">
                  {source?.icon}
                  <span className="truncate">
                    {source?.label ??
                      (sourceId ? t('common.assistant') : t('history.records.filter.selectAssistant'))}
                  </span>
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
      renderMove={(ids, onMoved) => (
        <AssistantSelector
          value={null}
          canCreate={false}
          onChange={(assistantId) => void move(ids, assistantId).then(onMoved)}
          trigger={
            <Button variant="ghost" size="xs">
              {t('history.records.bulkMove')}
            </Button>
          }
        />
      )}
    />
  )
}

function useHistoryRecords(topics: readonly Topic[], pinnedIds: readonly string[]): HistoryRecord[] {
  const { t } = useTranslation()
  const { assistants } = useAssistants()
  const [iconType] = usePreference('ui.assistant_icon_type')
  return useMemo(() => {
    const sources = new Map(
      assistants.map((assistant) => [
        assistant.id,
        {
          id: assistant.id,
          label: assistant.name || t('common.unnamed'),
          icon: renderAssistantEntityIcon(iconType, assistant),
        },
      ]),
    )
    const unlinked = {
      id: UNLINKED_SOURCE_ID,
      label: t('chat.topics.group.unknown_assistant'),
      icon: <BotIcon aria-hidden size={16} className="text-icon" />,
    }
    return topics
      .map(({ id, name, updatedAt, assistantId }) => ({
        id,
        title: name || t('chat.conversation.new'),
        updatedAt,
        isPinned: pinnedIds.includes(id),
        source: sources.get(assistantId ?? '') ?? unlinked,
      }))
      .toSorted((a, b) => compareResourceRecency(a.updatedAt, b.updatedAt))
  }, [topics, pinnedIds, assistants, iconType, t])
}

import type { Topic } from '@shared/data/topic'
import { BotIcon } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { AssistantSelector } from '@renderer/components/assistants/selector'
import { compareResourceRecency } from '@renderer/components/conversation-list'
import { renderAssistantEntityIcon } from '@renderer/components/entity-icon'
import { Button, toast } from '@renderer/components/kit'
import { useAssistants } from '@renderer/hooks/assistants'
import { usePins } from '@renderer/hooks/pins'
import { useTopicMutations } from '@renderer/hooks/topics'
import { usePreference } from '@renderer/hooks/usePreference'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'
import { useForgetConversations } from '@renderer/shell/navigation/useForgetConversations'

import { useTopicMenu } from './useTopicMenu'
import type { HistoryRecord } from '../../history/historyRecord'
import { type HistoryPlace, HistoryRecords } from '../../history/HistoryRecords'

const logger = loggerService.withContext('TopicHistory')

const UNLINKED_SOURCE_ID = 'unlinked'

interface TopicHistoryProps extends HistoryPlace {
  topics: readonly Topic[]
  isLoading: boolean
}

/** The chats of all assistants. */
export function TopicHistory({ topics, ...view }: TopicHistoryProps) {
  const { t } = useTranslation()
  const menu = useTopicMenu()
  const { batchUpdateTopics, refreshTopics } = useTopicMutations()
  // Going on with the latest chat changes its time, which no other list shows.
  useEffect(() => void refreshTopics(), [refreshTopics])
  const { pinnedIds, togglePinSoon } = usePins('topic')
  const records = useHistoryRecords(topics, pinnedIds)
  const hasUnlinked = records.some(({ source }) => source.id === UNLINKED_SOURCE_ID)
  const unlinked = { id: UNLINKED_SOURCE_ID, name: t('chat.topics.group.unknown_assistant') }

  const forget = useForgetConversations('assistants')
  const remove = async (ids: string[]) => {
    await dataApiService.delete('/topics', { query: { ids } })
    forget(ids)
    // The page leaves a topic that is gone before its list is there again.
    void refreshTopics()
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
      : tellFailure(failures[0]!.reason, 'history.records.bulkMoveTopics.error')
  }

  return (
    <HistoryRecords
      {...view}
      records={records}
      searchPlaceholder={t('history.records.search.topics')}
      onTogglePin={togglePinSoon}
      deletion={{
        getTitle: (count) => t('history.records.delete_title', { count }),
        content: t('history.records.delete_content'),
        run: remove,
      }}
      getActions={(id, onRemoved) => {
        const topic = topics.find((candidate) => candidate.id === id)
        if (!topic) return []
        return menu.getActions(topic, {
          isPinned: pinnedIds.includes(id),
          togglePin: () => togglePinSoon(id),
          onRemoved,
        })
      }}
      sourceLabels={{ any: t('history.records.filter.selectAssistant'), unknown: t('common.assistant') }}
      renderSourceSelector={(selector) => (
        <AssistantSelector
          {...selector}
          extraItems={hasUnlinked ? [unlinked] : []}
          canCreate={false}
          align="end"
        />
      )}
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

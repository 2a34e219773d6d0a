import type { Topic } from '@shared/data/topic'
import { SquarePenIcon } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandTooltip, useCommandHandler, useCommandRuntime } from '@renderer/command'
import { toast } from '@renderer/components/kit'
import {
  compareResourceRecency,
  getResourceTimeBucket,
  ResourceList,
  type RevealRequest,
  sortRankedResourceItems,
  TIME_BUCKET_LABEL_KEYS,
  TIME_BUCKET_RANKS,
  useResourceListActions,
  useResourceListPinnedState,
  useToday,
} from '@renderer/components/resource-list'
import { usePins } from '@renderer/hooks/pins'
import { useLatest } from '@renderer/hooks/useLatest'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { useCurrentTabId } from '@renderer/shell/tabs/TabsProvider'

import { TopicRow, type TopicRowActions } from './TopicRow'
import { useTopicActions } from './useTopicActions'
import { useTopicKeys } from './useTopicKeys'

interface TopicListProps {
  topics: readonly Topic[]
  activeId: string | undefined
  /** Without one the last topic is gone. */
  onOpen: (topicId: string | undefined) => void
  /** Says why topics are missing. */
  failure?: ReactNode
}

const idOf = ({ id }: Topic) => id

export function TopicList({ topics, activeId, onOpen, failure }: TopicListProps) {
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const topicActions = useTopicActions()
  const pins = usePins('topic')
  const { pinnedIds, isPinned, togglePinned } = useResourceListPinnedState({
    pinnedIds: pins.pinnedIds,
    onTogglePin: pins.togglePinSoon,
  })
  const { ordered, groupBy } = useTopicGroups(topics, pinnedIds)
  useTopicKeys(ordered, activeId, onOpen)

  const openNeighbour = (gone: Topic) => {
    if (gone.id !== activeId) return
    const index = ordered.indexOf(gone)
    onOpen((ordered[index + 1] ?? ordered[index - 1])?.id)
  }
  const latest = useLatest({ ...topicActions, onOpen, openNeighbour, isPinned, togglePinned })
  const actions = useMemo<TopicRowActions>(
    () => ({
      isPinned: ({ id }) => latest.current.isPinned(id),
      togglePin: ({ id }) =>
        latest.current.togglePinned(id).catch((error: unknown) => {
          void toast.error(formatErrorMessageWithPrefix(error, t('chat.message.actions.failed')))
        }),
      openInNewWindow: (topic) => latest.current.openInNewWindow(topic),
      remove(topic) {
        // Once it is gone, a newer list no longer tells what stood beside it.
        const { remove, openNeighbour: openNext } = latest.current
        void remove(topic, () => openNext(topic))
      },
    }),
    [latest, t],
  )
  const revealRequest = useRevealRequest()
  const renderTopic = useCallback((topic: Topic) => <TopicRow topic={topic} actions={actions} />, [actions])
  const nameOf = useCallback((topic: Topic) => topic.name || t('chat.conversation.new'), [t])

  return (
    <ResourceList.Provider
      variant="topic"
      items={ordered}
      getItemId={idOf}
      getItemLabel={nameOf}
      groupBy={groupBy}
      selectedId={activeId}
      revealRequest={revealRequest}
      onSelectItem={onOpen}
      onRename={topicActions.rename}
    >
      <RenameCommand topicId={activeId} />
      <nav data-ui="chat.topic-list" aria-label={t('chat.topics.title')} className="h-full">
        <ResourceList.Frame>
          <div className="flex h-(--navbar-height) shrink-0 items-center gap-1 px-2">
            <ResourceList.Search
              aria-label={t('history.records.search.topics')}
              placeholder={t('history.records.search.topics')}
            />
            <CommandTooltip command="topic.create" placement="bottom">
              <ResourceList.HeaderActionButton
                aria-label={t('chat.conversation.new')}
                onClick={() => commands.execute('topic.create')}
              >
                <SquarePenIcon aria-hidden />
              </ResourceList.HeaderActionButton>
            </CommandTooltip>
          </div>
          <div className="min-h-0 flex-1">
            <ResourceList.Body
              renderItem={renderTopic}
              ariaLabel={t('chat.topics.title')}
              emptyFallback={
                <p className="px-4 py-2 text-sm text-muted-foreground">
                  {t(topics.length ? 'common.no_results' : 'chat.topics.empty.title')}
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

/** The pinned topics first, the others by the day on which something last happened in them. */
function useTopicGroups(topics: readonly Topic[], pinnedIds: readonly string[]) {
  const { t } = useTranslation()
  const today = useToday()
  return useMemo(() => {
    const pinned = new Set(pinnedIds)
    const byId = new Map(topics.map((topic) => [topic.id, topic]))
    const inOrderOfPins = pinnedIds.flatMap((id) => byId.get(id) ?? [])
    const others = topics.filter(({ id }) => !pinned.has(id))
    const bucketOf = ({ updatedAt }: Topic) => getResourceTimeBucket(updatedAt, today)
    const isPinned = ({ id }: Topic) => pinned.has(id)
    return {
      ordered: sortRankedResourceItems([...inOrderOfPins, ...others], {
        getRank: (topic) => (isPinned(topic) ? 0 : TIME_BUCKET_RANKS[bucketOf(topic)]),
        isPinned,
        compareWithinGroup: (a, b) => compareResourceRecency(a.updatedAt, b.updatedAt),
      }),
      groupBy(topic: Topic) {
        if (isPinned(topic)) return { id: 'topic:pinned', label: t('common.pinned') }
        const bucket = bucketOf(topic)
        return { id: `topic:${bucket}`, label: t(TIME_BUCKET_LABEL_KEYS[bucket]) }
      },
    }
  }, [topics, pinnedIds, today, t])
}

/** The row of a conversation to which somebody was led shows, whatever the list was searched for. */
function useRevealRequest(): RevealRequest | undefined {
  const tabId = useCurrentTabId()
  const [request, setRequest] = useState<RevealRequest>()
  useEffect(
    () =>
      EventEmitter.on(EVENT_NAMES.REVEAL_ACTIVE_RESOURCE_LIST, (asked: { tabId: string; itemId: string }) => {
        if (asked.tabId !== tabId) return
        setRequest({ requestId: crypto.randomUUID(), itemId: asked.itemId, clearQuery: true })
      }),
    [tabId],
  )
  return request
}

function RenameCommand({ topicId }: { topicId: string | undefined }) {
  const { startRename } = useResourceListActions()
  useCommandHandler('topic.rename', () => topicId && startRename(topicId), { enabled: topicId !== undefined })
  return null
}

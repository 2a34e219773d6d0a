import type { Topic } from '@shared/data/topic'
import { CircleAlertIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn, DotsLoader } from '@renderer/components/kit'
import { ResourceListActionContextMenu, ResourceListMoreButton } from '@renderer/components/resource-actions'
import {
  getEntityRailTrailingActionPaddingClassName,
  ResourceList,
  useResourceListActions,
  useResourceListRowState,
} from '@renderer/components/resource-list'
import { useTopicStreamStatus } from '@renderer/hooks/topics'
import { useCache } from '@renderer/hooks/useCache'

import { runTopicAction, type TopicAction } from './useTopicMenu'

/** The same functions for all rows and for good. */
export interface TopicRowActions {
  getActions: (topic: Topic, startRename: () => void) => readonly TopicAction[]
  remove: (topic: Topic) => void
}

export function TopicRow({ topic, actions }: { topic: Topic; actions: TopicRowActions }) {
  const { t } = useTranslation()
  const { selected, renaming } = useResourceListRowState(topic.id)
  const { startRename } = useResourceListActions()
  const [beingNamed] = useCache('topic.renaming')
  const name = topic.name || t('chat.conversation.new')
  const rename = () => startRename(topic.id)
  const getActions = () => actions.getActions(topic, rename)

  return (
    <ResourceListActionContextMenu itemId={topic.id} getActions={getActions} onAction={runTopicAction}>
      <ResourceList.Item
        item={topic}
        data-topic={topic.id}
        aria-label={name}
        aria-current={selected ? 'page' : undefined}
        onDoubleClick={rename}
        onKeyDown={(event) => {
          if (event.target !== event.currentTarget) return
          if (event.key === 'F2') rename()
          else if (event.key === 'Delete') actions.remove(topic)
        }}
      >
        {renaming ? (
          <ResourceList.RenameField item={topic} aria-label={t('chat.topics.edit.title')} />
        ) : (
          <>
            <ResourceList.ItemTitle
              className={cn(
                getEntityRailTrailingActionPaddingClassName(1),
                beingNamed.includes(topic.id) && 'animate-pulse',
              )}
            >
              {name}
            </ResourceList.ItemTitle>
            <TopicStreamIndicator topicId={topic.id} isActive={selected} />
            <ResourceList.ItemActions>
              <ResourceListMoreButton getActions={getActions} onAction={runTopicAction} name={name} />
            </ResourceList.ItemActions>
          </>
        )}
      </ResourceList.Item>
    </ResourceListActionContextMenu>
  )
}

/** Whether an answer is coming, has failed, or has come and wasn't read. Gives way to the buttons of the row. */
function TopicStreamIndicator({ topicId, isActive }: { topicId: string; isActive: boolean }) {
  const { t } = useTranslation()
  const { status, isPending, isFulfilled } = useTopicStreamStatus(topicId)
  const state = isPending
    ? { label: t('message.tools.status.running'), sign: <DotsLoader size={3} /> }
    : status === 'error'
      ? {
          label: t('message.tools.status.error'),
          sign: <CircleAlertIcon size={14} className="text-destructive" />,
        }
      : isFulfilled && !isActive
        ? {
            label: t('message.tools.status.done'),
            sign: <span className="block size-1.5 rounded-full bg-success" />,
          }
        : undefined
  if (!state) return null
  return (
    <span
      role="img"
      aria-label={state.label}
      data-ui="app.topic-stream-indicator.img"
      className="shrink-0 group-focus-within/item:invisible group-hover/item:invisible"
    >
      {state.sign}
    </span>
  )
}

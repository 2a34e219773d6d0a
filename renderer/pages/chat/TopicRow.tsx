import type { Topic } from '@shared/data/topic'
import { FileDownIcon, PencilIcon, PinIcon, PinOffIcon, Trash2Icon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn, DotsLoader, OpenInNewWindowIcon } from '@renderer/components/kit'
import {
  createAction,
  type ResolvedAction,
  ResourceListActionContextMenu,
  ResourceListMoreButton,
} from '@renderer/components/resource-actions'
import {
  getEntityRailTrailingActionPaddingClassName,
  ResourceList,
  useResourceListActions,
  useResourceListRowState,
} from '@renderer/components/resource-list'
import { captureTopic } from '@renderer/conversation/capture/captureTopic'
import { exportTopicAsMarkdown } from '@renderer/conversation/export'
import { useTopicStreamStatus } from '@renderer/hooks/topics'
import { useCache } from '@renderer/hooks/useCache'

/** The same functions for all rows and for good. */
export interface TopicRowActions {
  isPinned: (topic: Topic) => boolean
  togglePin: (topic: Topic) => unknown
  openInNewWindow: (topic: Topic) => unknown
  remove: (topic: Topic) => unknown
}

export function TopicRow({ topic, actions }: { topic: Topic; actions: TopicRowActions }) {
  const { t } = useTranslation()
  const { selected, renaming } = useResourceListRowState(topic.id)
  const { startRename } = useResourceListActions()
  const [beingNamed] = useCache('topic.renaming')
  const name = topic.name || t('chat.conversation.new')

  const getActions = (): ResolvedAction[] => {
    const isPinned = actions.isPinned(topic)
    const Pin = isPinned ? PinOffIcon : PinIcon
    return [
      createAction({
        id: 'rename',
        label: t('common.rename'),
        icon: <PencilIcon aria-hidden />,
        shortcut: 'F2',
      }),
      createAction({
        id: 'togglePin',
        label: t(isPinned ? 'chat.topics.unpin' : 'chat.topics.pin'),
        icon: <Pin aria-hidden />,
      }),
      createAction({
        id: 'openInNewWindow',
        label: t('common.open_in_new_window'),
        icon: <OpenInNewWindowIcon aria-hidden />,
      }),
      createAction({
        id: 'export',
        label: t('chat.topics.export.title'),
        icon: <FileDownIcon aria-hidden />,
        children: [
          createAction({ id: 'exportMarkdown', label: t('chat.topics.export.md.label') }),
          createAction({ id: 'exportWithReasoning', label: t('chat.topics.export.md.reason') }),
          createAction({ id: 'image.export', label: t('chat.topics.export.image') }),
          createAction({ id: 'image.copy', label: t('chat.topics.copy.image') }),
        ],
      }),
      createAction({
        id: 'remove',
        label: t('common.delete'),
        icon: <Trash2Icon aria-hidden />,
        danger: true,
        group: 'danger',
      }),
    ]
  }
  const run = ({ id }: ResolvedAction) => {
    if (id === 'rename') startRename(topic.id)
    else if (id === 'image.export') void captureTopic(topic, 'export')
    else if (id === 'image.copy') void captureTopic(topic, 'copy')
    else if (id.startsWith('export'))
      void exportTopicAsMarkdown({ id: topic.id, name }, id === 'exportWithReasoning')
    else actions[id as 'togglePin' | 'openInNewWindow' | 'remove'](topic)
  }

  return (
    <ResourceListActionContextMenu itemId={topic.id} getActions={getActions} onAction={run}>
      <ResourceList.Item
        item={topic}
        data-topic={topic.id}
        aria-label={name}
        aria-current={selected ? 'page' : undefined}
        onDoubleClick={() => startRename(topic.id)}
        onKeyDown={(event) => {
          if (event.target !== event.currentTarget) return
          if (event.key === 'F2') startRename(topic.id)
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
            <span className="group-focus-within/item:invisible group-hover/item:invisible">
              <TopicActivity topicId={topic.id} isActive={selected} />
            </span>
            <ResourceList.ItemActions>
              <ResourceListMoreButton getActions={getActions} onAction={run} name={name} />
            </ResourceList.ItemActions>
          </>
        )}
      </ResourceList.Item>
    </ResourceListActionContextMenu>
  )
}

/** Whether an answer is coming, or has come and wasn't read. */
function TopicActivity({ topicId, isActive }: { topicId: string; isActive: boolean }) {
  const { isPending, isFulfilled } = useTopicStreamStatus(topicId)
  if (isPending) return <DotsLoader size={3} />
  return isFulfilled && !isActive ? <span className="size-1.5 shrink-0 rounded-full bg-success" /> : null
}

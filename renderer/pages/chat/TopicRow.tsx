import type { Topic } from '@shared/data/topic'
import { EllipsisIcon, PencilIcon, PinIcon, PinOffIcon, Trash2Icon } from 'lucide-react'
import { memo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu, type CommandMenuExtraItem, CommandPopupMenu } from '@renderer/command'
import { Button, cn, DotsLoader, OpenInNewWindowIcon } from '@renderer/components/kit'
import { useTopicStreamStatus } from '@renderer/hooks/topics'
import { useCache } from '@renderer/hooks/useCache'

interface TopicRowProps {
  topic: Topic
  isActive: boolean
  isPinned: boolean
  isRenaming: boolean
  /** The same ones for all rows and for good: with its two menus a row takes a while to draw. */
  actions: TopicRowActions
}

export interface TopicRowActions {
  open: (topic: Topic) => void
  startRenaming: (topic: Topic) => void
  /** With the old name when nothing was changed. */
  rename: (topic: Topic, name: string) => void
  togglePin: (topic: Topic) => void
  openInNewWindow: (topic: Topic) => void
  remove: (topic: Topic) => void
}

export const TopicRow = memo(function TopicRow(props: TopicRowProps) {
  const { topic, isActive, isRenaming, actions } = props
  const { t } = useTranslation()
  const items = useMenuItems(props)
  const [beingNamed] = useCache('topic.renaming')
  const name = topic.name || t('chat.conversation.new')

  const takesFocus = useRef(false)

  if (isRenaming) {
    const rename = (newName: string, isByKey: boolean) => {
      takesFocus.current = isByKey
      actions.rename(topic, newName)
    }
    return <NameField name={topic.name} onRename={rename} />
  }
  return (
    <CommandContextMenu location="webcontents.context" extraItems={items}>
      <div
        className={cn(
          'group relative flex h-8 items-center rounded-md text-sm',
          isActive ? 'bg-sidebar-accent font-medium' : 'text-muted-foreground hover:bg-sidebar-accent/60',
        )}
      >
        <button
          ref={(button) => {
            if (button && takesFocus.current) button.focus()
            takesFocus.current = false
          }}
          type="button"
          data-topic={topic.id}
          aria-current={isActive ? 'page' : undefined}
          title={name}
          className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-md pr-1 pl-2 text-left"
          onClick={() => actions.open(topic)}
          onDoubleClick={() => actions.startRenaming(topic)}
          onKeyDown={(event) => {
            if (event.key === 'F2') actions.startRenaming(topic)
            else if (event.key === 'Delete') actions.remove(topic)
          }}
        >
          <span
            dir="auto"
            className={cn('min-w-0 flex-1 truncate', beingNamed.includes(topic.id) && 'animate-pulse')}
          >
            {name}
          </span>
          <TopicActivity topicId={topic.id} isActive={isActive} />
        </button>
        <CommandPopupMenu
          location="webcontents.context"
          extraItems={items}
          deferActionsUntilClosed
          align="start"
        >
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={`${t('common.more')}: ${name}`}
            className="hidden size-6 group-focus-within:flex group-hover:flex data-[state=open]:flex mr-1"
          >
            <EllipsisIcon aria-hidden />
          </Button>
        </CommandPopupMenu>
      </div>
    </CommandContextMenu>
  )
})

/** Whether an answer is coming, or has come and wasn't read. */
function TopicActivity({ topicId, isActive }: { topicId: string; isActive: boolean }) {
  const { isPending, isFulfilled } = useTopicStreamStatus(topicId)
  if (isPending) return <DotsLoader size={3} />
  return isFulfilled && !isActive ? <span className="size-1.5 shrink-0 rounded-full bg-primary" /> : null
}

function useMenuItems({ topic, isPinned, actions }: TopicRowProps): CommandMenuExtraItem[] {
  const { t } = useTranslation()
  const Pin = isPinned ? PinOffIcon : PinIcon
  return [
    {
      type: 'item',
      id: 'rename',
      label: t('common.rename'),
      icon: <PencilIcon aria-hidden />,
      shortcutLabel: 'F2',
      onSelect: () => actions.startRenaming(topic),
    },
    {
      type: 'item',
      id: 'pin',
      label: t(isPinned ? 'chat.topics.unpin' : 'chat.topics.pin'),
      icon: <Pin aria-hidden />,
      onSelect: () => actions.togglePin(topic),
    },
    {
      type: 'item',
      id: 'open-in-new-window',
      label: t('common.open_in_new_window'),
      icon: <OpenInNewWindowIcon aria-hidden />,
      onSelect: () => actions.openInNewWindow(topic),
    },
    { type: 'separator' },
    {
      type: 'item',
      id: 'delete',
      label: t('common.delete'),
      icon: <Trash2Icon aria-hidden />,
      destructive: true,
      onSelect: () => actions.remove(topic),
    },
  ]
}

/** Enter and leaving it take the name over; Escape doesn't. */
function NameField({ name, onRename }: { name: string; onRename: (name: string, isByKey: boolean) => void }) {
  const { t } = useTranslation()
  const isByKey = useRef(false)
  return (
    <input
      aria-label={t('chat.topics.edit.title')}
      dir="auto"
      defaultValue={name}
      autoFocus
      className="h-8 w-full rounded-md border border-primary bg-field px-2 text-sm outline-none"
      onFocus={(event) => event.currentTarget.select()}
      onBlur={(event) => onRename(event.currentTarget.value.trim(), isByKey.current)}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Escape') event.currentTarget.value = name
        if (event.key === 'Escape' || event.key === 'Enter') {
          event.stopPropagation()
          // The row has the focus at once, and Enter would press it.
          event.preventDefault()
          isByKey.current = true
          event.currentTarget.blur()
        }
      }}
    />
  )
}

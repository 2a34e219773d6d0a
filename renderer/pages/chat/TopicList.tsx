import type { Topic } from '@shared/data/topic'
import { SquarePenIcon } from 'lucide-react'
import {
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'

import { CommandTooltip, useCommandHandler, useCommandRuntime } from '@renderer/command'
import { Button, DynamicVirtualList, type VirtualListHandle } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'

import { TopicRow, type TopicRowActions } from './TopicRow'
import { useTopicActions } from './useTopicActions'
import { useTopicKeys } from './useTopicKeys'

const ROW_HEIGHT = 32

interface TopicListProps {
  topics: readonly Topic[]
  activeId: string | undefined
  /** Without one the last topic is gone. */
  onOpen: (topicId: string | undefined) => void
  /** Says why topics are missing. */
  failure?: ReactNode
}

export function TopicList({ topics, activeId, onOpen, failure }: TopicListProps) {
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const { isPinned, ...topicActions } = useTopicActions()
  const [renamedId, setRenamedId] = useState<string>()
  useCommandHandler('topic.rename', () => setRenamedId(activeId), { enabled: activeId !== undefined })

  // The pinned ones come first.
  const pinned = topics.filter(({ id }) => isPinned(id))
  const others = topics.filter(({ id }) => !isPinned(id))
  const ordered = [...pinned, ...others]
  const rows = pinned.length
    ? [t('common.pinned'), ...pinned, ...(others.length ? [t('chat.topics.recent')] : []), ...others]
    : others
  useTopicKeys(ordered, activeId, onOpen)

  const list = useRef<VirtualListHandle>(null)
  const activeRow = rows.findIndex((row) => keyOf(row) === activeId)
  const isListed = activeRow >= 0
  const showActive = useEffectEvent(() => list.current?.scrollToIndex(activeRow))
  useEffect(() => {
    if (isListed) showActive()
  }, [activeId, isListed])

  const openNeighbour = (gone: Topic) => {
    if (gone.id !== activeId) return
    const index = ordered.indexOf(gone)
    onOpen((ordered[index + 1] ?? ordered[index - 1])?.id)
  }
  const latest = useLatest({ ...topicActions, onOpen, openNeighbour })
  const actions = useMemo<TopicRowActions>(
    () => ({
      open: ({ id }) => latest.current.onOpen(id),
      startRenaming: ({ id }) => setRenamedId(id),
      rename({ id, name }, newName) {
        setRenamedId(undefined)
        if (newName && newName !== name) latest.current.rename(id, newName)
      },
      togglePin: ({ id }) => latest.current.togglePin(id),
      openInNewWindow: (topic) => latest.current.openInNewWindow(topic),
      remove(topic) {
        // Once it is gone, a newer list no longer tells what stood beside it.
        const { remove, openNeighbour: openNext } = latest.current
        void remove(topic, () => openNext(topic))
      },
    }),
    [latest],
  )

  return (
    <nav
      data-ui="chat.topic-list"
      aria-label={t('chat.topics.title')}
      className="flex w-[min(var(--topic-list-width),30vw)] shrink-0 flex-col"
    >
      <div className="flex h-(--navbar-height) shrink-0 items-center justify-between pr-2 pl-4">
        <span className="text-sm font-semibold">{t('chat.topics.title')}</span>
        <CommandTooltip command="topic.create" placement="bottom">
          <Button
            variant="ghost"
            size="icon-navbar"
            aria-label={t('chat.conversation.new')}
            onClick={() => commands.execute('topic.create')}
          >
            <SquarePenIcon aria-hidden />
          </Button>
        </CommandTooltip>
      </div>
      <div className="min-h-0 flex-1" onKeyDown={walkRows}>
        <DynamicVirtualList
          ref={list}
          list={rows}
          estimateSize={() => ROW_HEIGHT}
          getItemKey={(index) => keyOf(rows[index]!)}
          className="pl-2"
        >
          {(row) =>
            typeof row === 'string' ? (
              <h2 className="flex h-8 items-end px-2 pb-1 text-xs text-muted-foreground">{row}</h2>
            ) : (
              <TopicRow
                topic={row}
                isActive={row.id === activeId}
                isPinned={isPinned(row.id)}
                isRenaming={row.id === renamedId}
                actions={actions}
              />
            )
          }
        </DynamicVirtualList>
      </div>
      {failure}
    </nav>
  )
}

const keyOf = (row: Topic | string) => (typeof row === 'string' ? row : row.id)

/** The arrow keys go from row to row. */
function walkRows(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  const target = event.target as HTMLElement
  if (!step || !target.matches('[data-topic]')) return
  event.preventDefault()
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-topic]')].toSorted(
    (a, b) => a.getBoundingClientRect().top - b.getBoundingClientRect().top,
  )
  rows[rows.indexOf(target) + step]?.focus()
}

import { CircleCheckIcon, CircleIcon } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import {
  cn,
  HoverCard,
  HoverCardContent,
  HoverCardTrigger,
  ModelAvatar,
  Popover,
  PopoverContent,
  PopoverTrigger,
} from '@renderer/components/kit'
import {
  getMessageListItemModel,
  getMessageListItemModelName,
} from '@renderer/services/messages/messageListItem'

import { useMessageListActions, useMessageListState, useMessageRenderConfig } from '../context'
import { MessageButton } from '../toolbar/MessageButton'
import { toLetters } from '../toLetters'
import type { MessageListItem } from '../types'
import { Answer } from './Answer'
import { type GroupLayout, GroupMenuBar } from './GroupMenuBar'
import { MessageGroupModelList } from './MessageGroupModelList'
import { useSelectedAnswer } from './useSelectedAnswer'

interface AnswerGroupProps {
  messages: readonly MessageListItem[]
  layout: GroupLayout
  onLayoutChange: (layout: GroupLayout) => void
}

/** What several models answered to one question. */
export function AnswerGroup({ messages, layout, onLayoutChange }: AnswerGroupProps) {
  const isSelecting = useMessageListState((state) => state.selection?.isMultiSelectMode)
  const [selected, select] = useSelectedAnswer(messages)
  // Each of them can be chosen, so each is there.
  const shownLayout = isSelecting ? 'vertical' : layout
  return (
    <>
      {!isSelecting && (
        <GroupMenuBar layout={layout} onLayoutChange={onLayoutChange}>
          {layout === 'fold' && (
            <MessageGroupModelList
              messages={messages}
              selectMessageId={selected.id}
              setSelectedMessage={select}
            />
          )}
        </GroupMenuBar>
      )}
      {shownLayout === 'fold' ? (
        <Answer key={selected.id} message={selected} />
      ) : (
        <GridContainer layout={shownLayout} count={messages.length}>
          {messages.map((message) =>
            shownLayout === 'grid' ? (
              <GridAnswer key={message.id} message={message} />
            ) : (
              <Answer key={message.id} message={message} header={<AnswerHeader message={message} />} />
            ),
          )}
        </GridContainer>
      )}
    </>
  )
}

function GridContainer({
  layout,
  count,
  children,
}: {
  layout: GroupLayout
  count: number
  children: ReactNode
}) {
  const { multiModelGridColumns } = useMessageRenderConfig()
  const columns = {
    // Two of them always fit.
    horizontal: `repeat(${count}, minmax(min(380px, 50% - 12px), 1fr))`,
    grid: `repeat(${Math.min(multiModelGridColumns, count)}, minmax(0, 1fr))`,
    fold: 'minmax(0, 1fr)',
    vertical: 'minmax(0, 1fr)',
  }
  const grid = useRef<HTMLDivElement>(null)
  const lastCount = useRef(count)
  useEffect(() => {
    const { scrollWidth } = grid.current!
    // One more model was asked, and its answer would come out of sight.
    if (count > lastCount.current)
      grid.current!.scrollLeft =
        getComputedStyle(grid.current!).direction === 'rtl' ? -scrollWidth : scrollWidth
    lastCount.current = count
  }, [count])
  return (
    <div className={cn(layout === 'horizontal' && '@container')}>
      <div
        ref={grid}
        data-layout={layout}
        className={cn(
          'grid gap-x-6',
          // Buttons reach a little beyond the text. Where lines would have three words, answers stand below each other.
          layout === 'horizontal' && '-mx-1.5 overflow-x-auto px-1.5 @max-[33rem]:grid-cols-1!',
          layout === 'grid' && 'gap-3 py-2',
        )}
        style={{ gridTemplateColumns: columns[layout] }}
      >
        {children}
      </div>
    </div>
  )
}

/** Who answered, and whether the conversation goes on from here. */
function AnswerHeader({ message }: { message: MessageListItem }) {
  const { t } = useTranslation()
  const { setActiveBranch } = useMessageListActions()
  return (
    <div className="mb-2 flex h-7 items-center gap-2 text-sm font-medium">
      <ModelAvatar model={getMessageListItemModel(message)} size={20} />
      <span role="heading" aria-level={1} className="truncate">
        {getMessageListItemModelName(message)}
      </span>
      {setActiveBranch && (
        <MessageButton
          icon={message.isActiveBranch ? CircleCheckIcon : CircleIcon}
          label={t(message.isActiveBranch ? 'chat.message.in_context' : 'chat.message.use_as_context')}
          aria-pressed={message.isActiveBranch === true}
          className={cn(
            'text-icon',
            !message.isActiveBranch &&
              '[@media(hover:hover)]:opacity-0 group-focus-within/message:opacity-100 group-hover/message:opacity-100',
          )}
          onClick={() => !message.isActiveBranch && void setActiveBranch(message.id)}
        />
      )}
    </div>
  )
}

/** The beginning of an answer; the whole opens above it. */
function GridAnswer({ message }: { message: MessageListItem }) {
  const renderConfig = useMessageRenderConfig()
  const header = <AnswerHeader message={message} />
  const card = (
    <div
      tabIndex={0}
      className="relative max-h-70 overflow-hidden rounded-xl border px-3 pb-3 hover:border-input [&_[data-ui~='chat.message-toolbar']]:hidden"
    >
      <Answer message={message} header={header} />
      <div className="pointer-events-none absolute inset-x-0 top-60 h-10 bg-linear-to-t from-background" />
    </div>
  )
  const look = 'w-[60vw] max-w-[60vw] overflow-y-auto px-5 py-3'
  const whole = (
    // It stands outside the list.
    <div style={toLetters(renderConfig)}>
      <Answer message={message} header={header} isCopy />
    </div>
  )
  return renderConfig.multiModelGridPopoverTrigger === 'click' ? (
    <Popover>
      <PopoverTrigger asChild>{card}</PopoverTrigger>
      <PopoverContent
        side="top"
        align="center"
        className={cn('max-h-[min(60vh,var(--radix-popover-content-available-height))]', look)}
      >
        {whole}
      </PopoverContent>
    </Popover>
  ) : (
    <HoverCard openDelay={300} closeDelay={100}>
      <HoverCardTrigger asChild>{card}</HoverCardTrigger>
      <HoverCardContent
        side="top"
        align="center"
        className={cn('max-h-[min(60vh,var(--radix-hover-card-content-available-height))]', look)}
      >
        {whole}
      </HoverCardContent>
    </HoverCard>
  )
}

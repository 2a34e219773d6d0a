import { ArrowDownIcon } from 'lucide-react'
import { memo, type Ref, startTransition, useEffect, useImperativeHandle, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, Scrollbar } from '@renderer/components/kit'
import {
  type MessageGroup,
  MessageListProvider,
  useMessageListState,
  useStableGroups,
} from '@renderer/components/message-list'
import { type ScrollOwnership, ScrollOwnershipProvider } from '@renderer/components/message/scroll'
import { useConversationListValue } from '@renderer/conversation/useConversationListValue'

import { MessageGroupView } from './MessageGroupView'
import { findReadingPlace } from './readingPlaces'
import { useFollowEnd } from './useFollowEnd'

interface MessageAreaProps extends Pick<
  Parameters<typeof useConversationListValue>[0],
  'topic' | 'history' | 'runtime' | 'actions'
> {
  scrollToEnd: Ref<() => void>
}

/** Stands apart from the composer, because it changes with every frame while an answer comes. */
export function MessageArea({ scrollToEnd, ...conversation }: MessageAreaProps) {
  const value = useConversationListValue(conversation)
  return (
    <MessageListProvider value={value}>
      <MessageList
        topicId={conversation.topic.id}
        scrollToEnd={scrollToEnd}
        onReachStart={conversation.history.loadOlder}
      />
    </MessageListProvider>
  )
}

/** So far from the start the messages before it are read, so that the reader seldom meets it. */
const READ_AHEAD = 1500
/** More than fit into a window. */
const FIRST_GROUPS = 12

function firstGroups(groups: readonly MessageGroup[], place: string | undefined): readonly MessageGroup[] {
  const at = groups.findIndex(([key]) => key === place)
  // The browser holds a place only where something stands above it.
  return at < 0 ? groups.slice(-FIRST_GROUPS) : groups.slice(Math.max(0, at - 2), at + 2 * FIRST_GROUPS)
}

const scrollToElement: ScrollOwnership['scrollToElement'] = (element, block) =>
  element.scrollIntoView({ block })

interface MessageListProps {
  topicId: string
  scrollToEnd: Ref<() => void>
  onReachStart: () => unknown
}

const MessageList = memo(function MessageList({ topicId, scrollToEnd, onReachStart }: MessageListProps) {
  const { t } = useTranslation()
  const groups = useStableGroups(useMessageListState((state) => state.messages)!)
  // The end, or where the reader was, is there at once; the others are drawn while the reader reads.
  const [isWhole, setIsWhole] = useState(false)
  useEffect(() => startTransition(() => setIsWhole(true)), [])
  const hasOlder = useMessageListState((state) => state.hasOlder)
  const scroller = useRef<HTMLDivElement>(null)
  const { isAway, goToEnd, stopFollowing, onScroll } = useFollowEnd(scroller, topicId)
  useImperativeHandle(scrollToEnd, () => goToEnd, [goToEnd])

  const scroll = () => {
    onScroll()
    const element = scroller.current!
    if (!isWhole || !hasOlder || element.scrollTop > READ_AHEAD) return
    // At the very top the browser would not hold the place when something comes before it.
    if (element.scrollTop === 0) element.scrollTop = 1
    void onReachStart()
  }

  return (
    <div className="relative min-h-0 flex-1">
      <Scrollbar
        ref={scroller}
        className="h-full [scrollbar-gutter:stable_both-edges]"
        onScroll={scroll}
        tabIndex={-1}
      >
        <div
          role="log"
          aria-label={t('chat.messages')}
          className="mx-auto flex w-full max-w-[800px] flex-col px-6 pt-6 pb-4 max-sm:px-3"
        >
          <ScrollOwnershipProvider
            scrollContainerRef={scroller}
            requestReadingControl={stopFollowing}
            scrollToElement={scrollToElement}
          >
            {(isWhole ? groups : firstGroups(groups, findReadingPlace(topicId))).map((group) => (
              <MessageGroupView key={group[0]} group={group} />
            ))}
          </ScrollOwnershipProvider>
        </div>
      </Scrollbar>
      {/* What goes below the composer fades instead of being cut. */}
      <div className="pointer-events-none absolute inset-x-0 bottom-0 h-5 bg-linear-to-t from-background" />
      {isAway && (
        <Button
          variant="outline"
          size="icon"
          aria-label={t('chat.scroll_to_end')}
          className="absolute bottom-3 left-1/2 -translate-x-1/2 rounded-full bg-popover shadow-md hover:bg-popover"
          onClick={goToEnd}
        >
          <ArrowDownIcon aria-hidden />
        </Button>
      )}
    </div>
  )
})

import { ArrowDownIcon } from 'lucide-react'
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import { Button, cn, Scrollbar } from '@renderer/components/kit'
import { DrawsWholeContext } from '@renderer/components/message/DrawsWholeContext'
import { getEndText } from '@renderer/components/message/layout/endText'
import { ReadOut } from '@renderer/components/message/ReadOut'
import { ScrollOwnershipProvider } from '@renderer/components/message/scroll'
import { useLatest } from '@renderer/hooks/useLatest'
import { getRenderableText } from '@renderer/services/generate/messageText'
import { findPlace, keepPlace } from '@renderer/services/lastPlaces'
import { getMessageListItemModelName } from '@renderer/services/messages/messageListItem'

import { asReadable, copyMessages } from './copyMessages'
import {
  useMessageListActions,
  useMessageListReader,
  useMessageListState,
  useMessageRenderConfig,
} from './context'
import type { GroupLayout } from './group/GroupMenuBar'
import { MessageGroupLayer } from './group/MessageGroupLayer'
import { useStableGroups } from './groups'
import { guessGroupHeight } from './guessHeight'
import { MessageAnchorLine } from './navigation/MessageAnchorLine'
import { MessageNavigation } from './navigation/MessageNavigation'
import { MessageOutline } from './navigation/MessageOutline'
import { useListViewport } from './scroll/useListViewport'
import { clearHighlights, markWord } from './search/highlights'
import { MessageListSearch } from './search/MessageListSearch'
import { MultiSelectBar } from './selection/MultiSelectBar'
import type { MessageListItem } from './types'
import { toLetters } from './toLetters'

/** So far from the start older messages are read, so that the reader seldom meets it. */
const READ_AHEAD = 8000
const LOCATED = 'animation-locate-highlight'

/**
 * The messages of a conversation, of which only those near the view are in the page. Everything it shows and may do comes
 * from the `MessageListProvider` around it.
 */
export function MessageList({ enableSearch = false }: { enableSearch?: boolean }) {
  const conversationId = useMessageListState((state) => state.topic?.id) ?? ''
  return <Conversation key={conversationId} conversationId={conversationId} enableSearch={enableSearch} />
}

interface ConversationProps {
  conversationId: string
  enableSearch: boolean
}

function Conversation({ conversationId, enableSearch }: ConversationProps) {
  const { t } = useTranslation()
  const groups = useStableGroups(useMessageListState((state) => state.messages)!)
  const messageNavigation = useMessageListState((state) => state.messageNavigation)
  const hasOlder = useMessageListState((state) => state.hasOlder)!
  const actions = useMessageListActions()
  const { bindRuntime, loadOlder } = actions
  const readState = useMessageListReader()

  const keys = useMemo(() => groups.map(([key]) => key), [groups])
  const guessHeight = useCallback(
    (index: number) => guessGroupHeight(groups[index]!, readState().partsByMessageId),
    [groups, readState],
  )
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const { viewport, segments, isAway, areWhole } = useListViewport({
    scroller,
    content,
    keys,
    guessHeight,
    findPlace: () => findPlace(`conversation.${conversationId}`),
    keepPlace: (place) => keepPlace(`conversation.${conversationId}`, place),
    onMove() {
      if (hasOlder && scroller.current!.scrollTop < READ_AHEAD) void loadOlder?.()
    },
    readText(from, to) {
      const { partsByMessageId } = readState()
      const messages = groups.slice(from, to + 1).flatMap(([, items]) => items)
      return messages.map(({ id }) => asReadable(partsByMessageId[id] ?? [])).join('\n\n')
    },
  })
  const latestGroups = useLatest(groups)
  const [isSearching, setIsSearching] = useState(false)
  const searchField = useRef<HTMLInputElement>(null)
  const search = () => {
    setIsSearching(true)
    searchField.current?.focus() // It is there already.
    searchField.current?.select()
  }
  useCommandHandler('chat.message.search', search, { enabled: enableSearch })
  useCommandHandler('chat.message.copy_last', () => {
    const { messages, partsByMessageId } = readState()
    const last = messages.findLast((message) => !message.isContextBoundary)
    if (last) void copyMessages([{ role: last.role, parts: partsByMessageId[last.id] ?? [] }], actions)
  })
  const [layouts, setLayouts] = useState<Readonly<Record<string, GroupLayout>>>({})
  const changeLayout = useCallback(
    (key: string, layout: GroupLayout) => setLayouts((known) => ({ ...known, [key]: layout })),
    [],
  )
  const findMessage = useCallback(
    (id: string) =>
      content.current?.querySelector<HTMLElement>(`[data-message-id="${CSS.escape(id)}"]`) ?? undefined,
    [],
  )
  useEffect(() => {
    const locateMessage = (messageId: string, isHighlighted = true, words?: readonly string[]) => {
      const group = latestGroups.current.find(([, items]) => items.some(({ id }) => id === messageId))
      const find = () => findMessage(messageId)
      if (!group || (!find() && !viewport.scrollToKey(group[0]))) return false
      const message = find()
      if (!message) {
        // Another answer may stand in its place.
        changeLayout(group[0], 'vertical')
        return false
      }
      const found = words && markWord(message, words)
      viewport.scrollToElement(found ?? message, 'center', false)
      scrollAcross(message)
      if (!isHighlighted) return true
      if (words) goOnReading(message)
      message.classList.add(LOCATED)
      const end = () => {
        message.classList.remove(LOCATED)
        if (found) clearHighlights()
      }
      message.addEventListener('animationend', end, { once: true })
      return true
    }
    return bindRuntime?.({ scrollToBottom: viewport.goToEnd, locateMessage })
  }, [bindRuntime, viewport, latestGroups, changeLayout, findMessage])

  const isSelecting = useMessageListState((state) => state.selection?.isMultiSelectMode)
  const wasSelecting = useRef(false)
  useLayoutEffect(() => {
    // Who comes back from another tab is where they were.
    const hasBegun = isSelecting && !wasSelecting.current
    wasSelecting.current = isSelecting === true
    if (!hasBegun) return
    // All messages have become small cards, and the one that was ticked would be somewhere else.
    queueMicrotask(() => {
      const [ticked = ''] = readState().selection.selectedMessageIds
      const message = findMessage(ticked)
      if (message) viewport.scrollToElement(message, 'center', false)
    })
  }, [isSelecting, readState, findMessage, viewport])

  const renderConfig = useMessageRenderConfig()
  return (
    <div className="relative min-h-0 flex-1">
      <Scrollbar
        ref={scroller}
        // Closing a menu brings the focus here; nobody chose it.
        className="h-full outline-none [scrollbar-gutter:stable_both-edges]"
        tabIndex={-1}
        data-select-all
      >
        <ScrollOwnershipProvider
          scrollContainerRef={scroller}
          requestReadingControl={viewport.requestReadingControl}
        >
          <div
            ref={content}
            // Not a log: in one, Orca misses the messages that are drawn on the way, and can't go to them by their headings.
            role="group"
            aria-label={t('chat.messages')}
            // The bar for what is selected lies over the end.
            className={cn('pt-6', isSelecting ? 'pb-28' : 'pb-4')}
            style={toLetters(renderConfig)}
          >
            <DrawsWholeContext value={areWhole}>
              {segments.map((segment) =>
                'space' in segment ? (
                  <div
                    key={segment.key}
                    style={{ height: segment.space }}
                    className="[overflow-anchor:none]"
                  />
                ) : (
                  <MessageGroupLayer
                    key={segment.key}
                    group={groups[segment.index]!}
                    layout={layouts[segment.key]}
                    onLayoutChange={changeLayout}
                  />
                ),
              )}
            </DrawsWholeContext>
          </div>
        </ScrollOwnershipProvider>
      </Scrollbar>
      <AnswerReader />
      {/* What goes below the composer fades instead of being cut. */}
      <div className="pointer-events-none absolute inset-x-0 bottom-0 h-5 bg-linear-to-t from-background" />
      {messageNavigation === 'anchor' && <MessageAnchorLine viewport={viewport} scroller={scroller} />}
      {messageNavigation === 'buttons' && <MessageNavigation viewport={viewport} scroller={scroller} />}
      {renderConfig.showMessageOutline && <MessageOutline viewport={viewport} scroller={scroller} />}
      {isSearching && (
        <MessageListSearch
          field={searchField}
          viewport={viewport}
          content={content}
          scroller={scroller}
          onClose={() => setIsSearching(false)}
        />
      )}
      <MultiSelectBar conversationId={conversationId} viewport={viewport} />
      {isAway && (
        <Button
          ref={viewport.passWheelOn}
          variant="outline"
          size="icon"
          aria-label={t('chat.scroll_to_end')}
          className="absolute bottom-3 left-1/2 -translate-x-1/2 rounded-full bg-popover shadow-md hover:bg-popover"
          onClick={viewport.goToEnd}
        >
          <ArrowDownIcon aria-hidden />
        </Button>
      )}
    </div>
  )
}

function AnswerReader() {
  const { t } = useTranslation()
  const readState = useMessageListReader()
  // An answer that has failed shows nothing until its stored message has taken its place.
  const coming = useMessageListState(({ messages, getMessageActivityState, streamingLayers }) =>
    messages
      .filter(
        (message) =>
          getMessageActivityState(message).isProcessing ||
          streamingLayers?.liveMessageIds.includes(message.id),
      )
      .map(({ id }) => id)
      .join(' '),
  )!
  const getMarkdown = (id: string) => {
    const { messages, partsByMessageId } = readState()
    const parts = partsByMessageId[id] ?? []
    const message = messages.find((other) => other.id === id)
    const endText = message && getEndText(message, parts)
    const words = [getRenderableText(parts), endText && t(endText)].filter(Boolean)
    // Others see whose answer it is: several stand beside each other.
    const isAlone = !messages.some((other) => other.id !== id && isAnswerBeside(other, message))
    if (words.length && message && !isAlone) words.unshift(getMessageListItemModelName(message))
    return words.join('\n\n')
  }
  return <ReadOut coming={coming} getMarkdown={getMarkdown} />
}

const isAnswerBeside = (other: MessageListItem, message: MessageListItem | undefined): boolean =>
  other.role === 'assistant' && other.parentId === message?.parentId

/** Until the search has closed, which hides the page from screen readers, and the page has its keyboard back. */
const SEARCH_CLOSING_MS = 400
const FOCUS_NOTICED_MS = 200

/** Who was led there by a search reads on by keyboard, too, and screen readers say the message. Letters go to the composer all the same. */
function goOnReading(message: HTMLElement): void {
  setTimeout(() => {
    message.tabIndex = -1
    message.focus({ preventScroll: true })
    // Screen readers stay silent if the caret is there before they have noticed the focus.
    setTimeout(() => {
      if (document.activeElement === message) getSelection()?.collapse(message, 0)
    }, FOCUS_NOTICED_MS)
  }, SEARCH_CLOSING_MS)
}

/** Answers beside each other may be wider than the view. */
function scrollAcross(message: Element): void {
  const row = message.closest('[data-layout=horizontal]')
  if (!row) return
  const [view, own] = [row, message].map((element) => element.getBoundingClientRect())
  if (own!.left < view!.left || own!.right > view!.right) row.scrollLeft += own!.left - view!.left
}

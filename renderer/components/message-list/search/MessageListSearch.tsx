import { ALargeSmallIcon, ChevronDownIcon, ChevronUpIcon, WholeWordIcon, XIcon } from 'lucide-react'
import {
  type KeyboardEvent,
  type RefObject,
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useMemo,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'

import { cn, Input, say } from '@renderer/components/kit'
import { revealInNestedAreas, type SearchOptions } from '@renderer/components/message/find'
import { useLatest } from '@renderer/hooks/useLatest'

import {
  useMessageListActions,
  useMessageListReader,
  useMessageListState,
  useMessageRenderConfig,
} from '../context'
import { readSentence } from '../readText'
import type { ListViewport } from '../scroll/ListViewport'
import { MessageButton } from '../toolbar/MessageButton'
import { clearHighlights, findMatch, highlightMatches } from './highlights'
import { computeMessageSearchMatches, type SearchMatch } from './messageSearch'
import { useOlderMatches } from './useOlderMatches'

/** So many frames long code has to draw the line that is looked for. */
const PATIENCE = 30

interface MessageListSearchProps {
  field: RefObject<HTMLInputElement | null>
  viewport: ListViewport
  content: RefObject<HTMLElement | null>
  scroller: RefObject<HTMLElement | null>
  onClose: () => void
}

/** Finds words in the conversation, also where it isn't read yet. */
export function MessageListSearch({ field, viewport, content, scroller, onClose }: MessageListSearchProps) {
  const { t } = useTranslation()
  const [before] = useState(() => document.activeElement)
  const close = () => {
    onClose()
    // The reader stays at what was found.
    if (before instanceof HTMLElement) before.focus({ preventScroll: true })
  }
  const [text, setText] = useState('')
  const [options, setOptions] = useState<SearchOptions>({})
  const query = useDeferredValue(text.trim())
  const matches = useMatches(query, options)
  /** A match, or so many before or behind it that may not be read yet. */
  const [place, setPlace] = useState<{ key: string; step: number }>()
  const known = matches.findIndex(({ key }) => key === place?.key)
  // The newest is the one that people mean most often.
  const index = known < 0 ? matches.length - 1 : Math.max(0, known + place!.step)
  const current = matches[index]
  const older = useOlderMatches(query)

  const shownKey = current?.key
  const shown = useLatest(shownKey)
  const { locateMessage } = useMessageListActions()
  /** Answers whether it has come to its end. */
  const reveal = useLatest((match: SearchMatch): boolean => {
    // Newer ones may come, but the reader is here.
    setPlace({ key: match.key, step: 0 })
    const element = content.current
    if (!element || !viewport.drawKey(match.groupKey)) return true
    const target = findMatch(element, match, query, options)
    if (!target) {
      // Of a long question only the beginning is there.
      const more = element.querySelector<HTMLElement>(
        `[data-message-id="${CSS.escape(match.messageId)}"] [data-user-message-content-toggle][aria-expanded=false]`,
      )
      if (more) {
        more.click()
        return false
      }
      void locateMessage?.(match.messageId)
      return true
    }
    if (target instanceof Range) {
      revealInNestedAreas(target, scroller.current!)
      say(readSentence(target))
    } else target.scrollViewer()
    viewport.scrollToElement(target, 'center', false)
    return target instanceof Range
  })
  const mark = useLatest(() => {
    if (content.current && field.current) highlightMatches(content.current, matches, current, query, options)
  })
  const revealSoon = useLatest(async (match: SearchMatch) => {
    // The list draws at once what it looks for, which it can't while React draws.
    await Promise.resolve()
    // Who is quick closes the search meanwhile.
    const isWanted = () => field.current !== null && shown.current === match.key
    for (let frame = 0; frame < PATIENCE && isWanted(); frame++) {
      if (reveal.current(match)) break
      await new Promise(requestAnimationFrame)
    }
    mark.current()
  })
  useEffect(() => {
    if (current) void revealSoon.current(current)
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the match is a new object after each message.
  }, [shownKey, query, options])
  useEffect(() => {
    mark.current()
    const frame = requestAnimationFrame(() => mark.current())
    return () => cancelAnimationFrame(frame)
  }, [mark, matches, shownKey])
  useEffect(() => viewport.onMoved(() => mark.current()), [mark, viewport])
  useEffect(() => clearHighlights, [])

  const go = async (step: number) => {
    if (step < 0 && index <= 0 && (await older.load())) {
      if (current) setPlace({ key: current.key, step })
      return
    }
    const next = matches[(index + step + matches.length) % matches.length]
    if (!next) return
    setPlace({ key: next.key, step: 0 })
    // The same one again, after the reader has scrolled away.
    if (next.key === shownKey) void revealSoon.current(next)
  }
  // Screen readers drop '0/0' with the next letter.
  const isMissing = query !== '' && matches.length === 0 && !older.count
  useEffect(() => (isMissing ? say(t('common.no_results')) : undefined), [isMissing, query, t])
  const onlyAbove = matches.length === 0 ? older.count : 0
  const loadOlder = useEffectEvent(() => void older.load())
  useEffect(() => {
    if (onlyAbove > 0) loadOlder()
  }, [onlyAbove])

  const handleKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') {
      event.stopPropagation()
      close()
    } else if (event.key === 'Enter') {
      event.preventDefault()
      void go(event.shiftKey ? -1 : 1)
    }
  }
  const toggle = (name: keyof SearchOptions) => setOptions((known) => ({ ...known, [name]: !known[name] }))
  const count = `${matches.length ? index + 1 : 0}/${matches.length}${older.count ? '+' : ''}`
  return (
    <search
      ref={viewport.passWheelOn}
      data-ui="chat.message-list-search"
      className="absolute top-2 right-4 z-10 flex max-w-[calc(100%-2rem)] items-center gap-0.5 rounded-xl border bg-popover p-1 shadow-lg"
      onKeyDown={handleKey}
    >
      <Input
        ref={field}
        autoFocus
        value={text}
        aria-label={t('chat.message.search.placeholder')}
        placeholder={t('chat.message.search.placeholder')}
        className="h-8 w-52 border-none shadow-none focus-visible:ring-0"
        onChange={(event) => {
          setText(event.target.value)
          setPlace(undefined)
        }}
      />
      {query && (
        <span role="status" className="min-w-12 px-1 text-center text-xs text-muted-foreground tabular-nums">
          {count}
        </span>
      )}
      <MessageButton
        icon={ALargeSmallIcon}
        label={t('chat.message.search.case_sensitive')}
        aria-pressed={options.caseSensitive === true}
        className={cn(options.caseSensitive && 'bg-accent')}
        onClick={() => toggle('caseSensitive')}
      />
      <MessageButton
        icon={WholeWordIcon}
        label={t('chat.message.search.whole_word')}
        aria-pressed={options.wholeWord === true}
        className={cn(options.wholeWord && 'bg-accent')}
        onClick={() => toggle('wholeWord')}
      />
      <MessageButton icon={ChevronUpIcon} label={t('common.previous')} onClick={() => void go(-1)} />
      <MessageButton icon={ChevronDownIcon} label={t('common.next')} onClick={() => void go(1)} />
      <MessageButton icon={XIcon} label={t('common.close')} onClick={close} />
    </search>
  )
}

/** While an answer comes it isn't searched, so that its pieces change nothing. */
function useMatches(query: string, options: SearchOptions): SearchMatch[] {
  const messages = useMessageListState((state) => state.messages)!
  const readState = useMessageListReader()
  const { renderInputMessageAsMarkdown: renderUserTextAsMarkdown } = useMessageRenderConfig()
  return useMemo(
    () =>
      computeMessageSearchMatches(messages, readState().partsByMessageId, query, {
        ...options,
        renderUserTextAsMarkdown,
      }),
    [messages, readState, query, options, renderUserTextAsMarkdown],
  )
}

import type { MessagePart } from '@shared/data/message'
import { type RefObject, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { previewMarkdown } from '@renderer/components/message/markdown/source/markdownToPlainText'

import { useMessageListState, useMessageParts } from '../context'
import type { ListViewport } from '../scroll/ListViewport'
import { findReadMessageId, findTurns, type Turn } from './turns'

const PREVIEW_MAX_CHARS = 160
const TICK_BASE_WIDTH = 10
const TICK_PEAK_WIDTH = 26
const RAIL_TICK_PITCH_PX = 10
/** How much wider the neighbours of the tick under the pointer are. */
const WAVE = [0, 10, 5, 2]
/** More wouldn't fit beside the messages; those around the one that is read are shown. */
const MOST_TICKS = 40

interface AnchorLineProps {
  viewport: ListViewport
  scroller: RefObject<HTMLElement | null>
}

/** A tick for each question, with its first words; a long conversation at one glance. */
export function MessageAnchorLine({ viewport, scroller }: AnchorLineProps) {
  const messages = useMessageListState((state) => state.messages)!
  const turns = useMemo(() => findTurns(messages), [messages])
  const [readId, setReadId] = useState<string>()
  const [focusedIndex, setFocusedIndex] = useState<number>()
  useEffect(() => {
    const look = () => scroller.current && setReadId(findReadMessageId(scroller.current))
    const frame = requestAnimationFrame(look)
    const stop = viewport.onMoved(look)
    return () => {
      cancelAnimationFrame(frame)
      stop()
    }
  }, [viewport, scroller])

  const activeIndex = turns.findIndex(
    ({ anchorId, answerIds }) => anchorId === readId || (readId !== undefined && answerIds.includes(readId)),
  )
  const start = Math.max(0, Math.min(activeIndex - MOST_TICKS / 2, turns.length - MOST_TICKS))
  if (turns.length < 2) return null
  const focused = focusedIndex === undefined ? undefined : turns[focusedIndex]
  return (
    <nav
      ref={viewport.passWheelOn}
      data-ui="chat.message-anchor-line"
      className="absolute top-1/2 right-3 z-10 flex -translate-y-1/2 flex-col items-end"
      onPointerLeave={() => setFocusedIndex(undefined)}
    >
      {turns.slice(start, start + MOST_TICKS).map((turn, offset) => (
        <AnchorTick
          key={turn.anchorId}
          index={start + offset}
          activeIndex={activeIndex}
          focusedIndex={focusedIndex}
          onFocus={setFocusedIndex}
          onGo={() => viewport.scrollToKey(turn.anchorId)}
        />
      ))}
      {focused && <TurnPreview turn={focused} top={(focusedIndex! - start) * RAIL_TICK_PITCH_PX} />}
    </nav>
  )
}

interface AnchorTickProps {
  index: number
  activeIndex: number
  focusedIndex: number | undefined
  onFocus: (index: number) => void
  onGo: () => void
}

function AnchorTick({ index, activeIndex, focusedIndex, onFocus, onGo }: AnchorTickProps) {
  const { t } = useTranslation()
  const isActive = index === activeIndex
  const distance = focusedIndex === undefined ? Infinity : Math.abs(index - focusedIndex)
  const isEmphasised = focusedIndex === undefined ? isActive : distance === 0
  return (
    <button
      type="button"
      data-message-anchor-tick
      data-active={isActive}
      aria-current={isActive ? 'true' : undefined}
      aria-label={t('chat.navigation.anchor.jump_to_turn', { number: index + 1 })}
      className="flex items-center justify-end pl-3"
      style={{ height: RAIL_TICK_PITCH_PX }}
      onPointerEnter={() => onFocus(index)}
      onFocus={() => onFocus(index)}
      onClick={onGo}
    >
      <span
        className={cn(
          'rounded-full transition-[width] duration-100',
          isEmphasised ? 'bg-foreground' : 'bg-input',
        )}
        style={{
          width: distance === 0 ? TICK_PEAK_WIDTH : TICK_BASE_WIDTH + (WAVE[distance] ?? 0),
          height: distance === 0 ? 3 : 2,
        }}
      />
    </button>
  )
}

function TurnPreview({ turn, top }: { turn: Turn; top: number }) {
  return (
    <div
      className="pointer-events-none absolute right-10 flex w-72 -translate-y-1/2 flex-col gap-1 rounded-xl border bg-popover p-3 text-xs shadow-md"
      style={{ top }}
    >
      <AnchorPreviewLine messageId={turn.anchorId} className="line-clamp-2 font-medium" />
      <AnchorPreviewLine messageId={turn.answerIds[0]} className="line-clamp-3 text-muted-foreground" />
    </div>
  )
}

function AnchorPreviewLine({
  messageId = '',
  className,
}: {
  messageId?: string | undefined
  className: string
}) {
  const text = previewMarkdown(getTextPreview(useMessageParts(messageId)))
  return text && <p className={cn('wrap-anywhere', className)}>{text}</p>
}

/** The beginning of what a message says. */
function getTextPreview(parts: readonly MessagePart[]): string {
  const texts = parts.flatMap((part) => (part.type === 'text' && part.text.trim() ? part.text : []))
  let preview = ''
  for (const text of texts) {
    if (preview) preview += '\n\n'
    preview = (preview + text.slice(0, PREVIEW_MAX_CHARS)).slice(0, PREVIEW_MAX_CHARS)
    if (preview.length === PREVIEW_MAX_CHARS) break
  }
  return preview
}

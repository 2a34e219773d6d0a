import { ChevronDownIcon, ChevronUpIcon, XIcon } from 'lucide-react'
import { type RefObject, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'

import { useMessageListState } from '../context'
import type { ListViewport } from '../scroll/ListViewport'
import { MessageButton } from '../toolbar/MessageButton'
import { findTurns, findVisibleTurn } from './turns'

/** A strip at the right edge in which the pointer brings the buttons. */
const RIGHT_GAP = 16
const TRIGGER_WIDTH = 60
const EXCLUDED_SELECTORS = 'button, a, input, textarea, pre, table, [role=toolbar], search'
const HIDE_MS = 500
const MOVE_PAUSE_MS = 50
/** Who closes them doesn't want them back at the next move. */
const CLOSED_MS = 60_000

interface MessageNavigationProps {
  viewport: ListViewport
  scroller: RefObject<HTMLElement | null>
}

/** Goes from question to question. */
export function MessageNavigation({ viewport, scroller }: MessageNavigationProps) {
  const { t } = useTranslation()
  const messages = useMessageListState((state) => state.messages)!
  const turns = useMemo(() => findTurns(messages), [messages])
  const [isShown, setIsShown] = useState(false)
  const isOver = useRef(false)
  const closedUntil = useRef(0)
  const timer = useRef(0)

  const show = () => {
    clearTimeout(timer.current)
    setIsShown(true)
  }
  const hideSoon = () => {
    clearTimeout(timer.current)
    timer.current = window.setTimeout(() => !isOver.current && setIsShown(false), HIDE_MS)
  }
  const go = (step: number) => {
    show()
    const current = findVisibleTurn(turns, scroller.current!)
    const next = current < 0 ? undefined : turns[current + step]
    if (next) viewport.scrollToKey(next.anchorId)
    else if (step > 0) viewport.goToEnd()
    else viewport.goToStart()
  }

  const isInStrip = useRef(false)
  const followPointer = useEffectEvent(({ clientX, clientY, target }: PointerEvent) => {
    const { right, top, height } = scroller.current!.getBoundingClientRect()
    const isInside =
      clientX >= right - RIGHT_GAP - TRIGGER_WIDTH &&
      clientX <= right &&
      clientY >= top + 0.35 * height &&
      clientY <= top + 0.65 * height &&
      !(target as Element).closest?.(EXCLUDED_SELECTORS)
    if (isInside === isInStrip.current) return
    isInStrip.current = isInside
    if (isInside) show()
    else hideSoon()
  })
  useEffect(() => {
    let last = 0
    const move = (event: PointerEvent) => {
      const now = Date.now()
      if (now < closedUntil.current || now - last < MOVE_PAUSE_MS) return
      last = now
      followPointer(event)
    }
    window.addEventListener('pointermove', move, { passive: true })
    return () => {
      clearTimeout(timer.current)
      window.removeEventListener('pointermove', move)
    }
  }, [])

  return (
    <div
      ref={viewport.passWheelOn}
      role="toolbar"
      data-ui="chat.message-navigation"
      aria-label={t('chat.navigation.label')}
      className={cn(
        'absolute top-1/2 right-4 z-10 flex -translate-y-1/2 flex-col rounded-full border bg-popover p-1 shadow-md transition-opacity duration-200 focus-within:opacity-100',
        !isShown && 'pointer-events-none opacity-0',
      )}
      onPointerEnter={() => {
        isOver.current = true
        show()
      }}
      onPointerLeave={() => {
        isOver.current = false
        hideSoon()
      }}
    >
      <MessageButton
        icon={XIcon}
        label={t('chat.navigation.close')}
        onClick={() => {
          closedUntil.current = Date.now() + CLOSED_MS
          setIsShown(false)
        }}
      />
      <MessageButton icon={ChevronUpIcon} label={t('chat.navigation.previous')} onClick={() => go(-1)} />
      <MessageButton icon={ChevronDownIcon} label={t('chat.navigation.next')} onClick={() => go(1)} />
    </div>
  )
}

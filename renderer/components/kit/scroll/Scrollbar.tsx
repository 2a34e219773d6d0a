import { type ComponentProps, useEffect, useRef, useState } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

const THROTTLE_MS = 100
const HIDE_MS = 1500

/** True from the first scroll until some time after the last one. */
function useIsScrolling(): [isScrolling: boolean, noteScroll: () => void] {
  const [isScrolling, setIsScrolling] = useState(false)
  const hideTimer = useRef<number | undefined>(undefined)
  const throttle = useRef<{ timer: number; hasMore: boolean } | null>(null)

  useEffect(
    () => () => {
      clearTimeout(hideTimer.current)
      clearTimeout(throttle.current?.timer)
      throttle.current = null
      // This cleanup also runs when a tab is hidden. Without it the scrollbar would show when the tab comes back.
      setIsScrolling(false)
    },
    [],
  )

  const noteScroll = () => {
    if (throttle.current) {
      throttle.current.hasMore = true
      return
    }
    setIsScrolling(true)
    clearTimeout(hideTimer.current)
    hideTimer.current = window.setTimeout(setIsScrolling, HIDE_MS, false)
    const timer = window.setTimeout(() => {
      const hadMore = throttle.current?.hasMore
      throttle.current = null
      if (hadMore) noteScroll()
    }, THROTTLE_MS)
    throttle.current = { timer, hasMore: false }
  }
  return [isScrolling, noteScroll]
}

export interface ScrollbarProps extends Omit<ComponentProps<'div'>, 'onScroll'> {
  onScroll?: () => void
  /** "styled" fades the bar slowly, for settings lists. */
  thumb?: 'auto' | 'styled'
}

/** A scroll container whose scrollbar shows only while scrolling. */
export function Scrollbar({ onScroll, thumb = 'auto', className, style, ...rest }: ScrollbarProps) {
  const [isScrolling, noteScroll] = useIsScrolling()
  return (
    <div
      className={cn(
        // `relative`, so that texts for screen readers, which are positioned absolutely, scroll along: they would make
        // the page around scrollable otherwise.
        'relative overflow-y-auto [scrollbar-gutter:stable]',
        thumb === 'styled' &&
          'data-[scrolling=false]:transition-[scrollbar-color] data-[scrolling=false]:duration-2000',
        className,
      )}
      {...mergeUiProps(rest, 'ui.scrollbar')}
      data-scrolling={isScrolling}
      style={{
        ...style,
        scrollbarColor: isScrolling ? 'var(--scrollbar-thumb) transparent' : 'transparent transparent',
      }}
      onScroll={(event) => {
        // Ignores the scroll containers inside.
        if (event.target !== event.currentTarget) return
        noteScroll()
        onScroll?.()
      }}
    />
  )
}

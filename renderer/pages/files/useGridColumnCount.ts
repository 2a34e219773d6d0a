import { type RefObject, useLayoutEffect, useState } from 'react'

const CARD_WIDTH = 164

const getGridColumnCount = (width: number): number => Math.max(1, Math.floor(width / CARD_WIDTH))

/** How many cards stand side by side in the scrolling box. */
export function useGridColumnCount(scrollRef: RefObject<HTMLElement | null>): number {
  const [count, setCount] = useState(1)
  useLayoutEffect(() => {
    const element = scrollRef.current
    if (!element) return
    const observer = new ResizeObserver(() => setCount(getGridColumnCount(element.clientWidth)))
    observer.observe(element)
    return () => observer.disconnect()
  }, [scrollRef])
  return count
}

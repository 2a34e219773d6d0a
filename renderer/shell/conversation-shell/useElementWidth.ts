import { type RefObject, useLayoutEffect, useState } from 'react'

/** Pixels, known before the first paint; null while the element can't be measured. */
export function useElementWidth(find: RefObject<HTMLElement | null>): number | null {
  const [width, setWidth] = useState<number | null>(null)
  useLayoutEffect(() => {
    const element = find.current
    if (!element) return
    const measure = () => setWidth(element.clientWidth || null)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [find])
  return width
}

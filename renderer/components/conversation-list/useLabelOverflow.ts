import { useCallback, useState } from 'react'

/** Whether a label is wider than its place, for a tooltip that says the whole. */
export function useLabelOverflow(
  label: string | undefined,
): [ref: (element: HTMLElement | null) => (() => void) | undefined, isOverflowing: boolean] {
  const [isOverflowing, setIsOverflowing] = useState(false)
  const ref = useCallback(
    (element: HTMLElement | null) => {
      if (!element || label === undefined) return undefined
      const measure = () => setIsOverflowing(element.scrollWidth > element.clientWidth + 1)
      const observer = new ResizeObserver(measure)
      observer.observe(element)
      return () => observer.disconnect()
    },
    [label],
  )
  return [ref, isOverflowing]
}

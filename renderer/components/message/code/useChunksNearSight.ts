import { type RefObject, useEffect, useLayoutEffect, useState } from 'react'

import { nearestVerticalScrollContainer } from '../scroll'

/** Pixels above and below the part in sight that count as near. */
const MARGIN = 1500

interface Chunks {
  near: ReadonlySet<number>
  /** Of those that have been drawn and are out of sight. */
  heights: ReadonlyMap<number, number>
}

/** Which children of a list lie near the part in sight. */
export function useChunksNearSight(
  list: RefObject<HTMLElement | null>,
  { count, isActive, estimate }: { count: number; isActive: boolean; estimate: number },
): Chunks {
  const [chunks, setChunks] = useState<Chunks>({ near: new Set([0]), heights: new Map() })

  // The first picture already has them; the observer answers a frame later.
  useLayoutEffect(() => {
    if (!isActive) return
    const { top } = list.current!.getBoundingClientRect()
    const at = (y: number) => Math.max(0, Math.floor((y - top) / estimate))
    const [first, last] = [at(-MARGIN), at(innerHeight + MARGIN)]
    const near = new Set(Array.from({ length: last - first + 1 }, (_, index) => first + index))
    // oxlint-disable-next-line react/set-state-in-effect -- only the page knows where it stands
    setChunks((before) => ({ ...before, near }))
  }, [list, isActive, estimate])

  useEffect(() => {
    const container = list.current
    if (!isActive || !container) return
    const elements = [...container.children]
    const observer = new IntersectionObserver(
      (entries) => {
        setChunks((before) => {
          const near = new Set(before.near)
          const heights = new Map(before.heights)
          for (const { target, isIntersecting, boundingClientRect } of entries) {
            const chunk = elements.indexOf(target)
            // In a hidden tab nothing has a size.
            if (boundingClientRect.width === 0) continue
            if (isIntersecting) near.add(chunk)
            else if (near.delete(chunk)) heights.set(chunk, boundingClientRect.height)
          }
          return { near, heights }
        })
      },
      {
        root: nearestVerticalScrollContainer(container.parentElement),
        rootMargin: `${MARGIN}px 0px`,
      },
    )
    for (const element of elements) observer.observe(element)
    return () => observer.disconnect()
  }, [list, count, isActive])
  return chunks
}

import { type RefObject, useEffect, useState } from 'react'

/** Whether an element has come into the window's view; `isWanted` false: nobody asks. */
export function useHasBeenInSight(ref: RefObject<Element | null>, isWanted: boolean): boolean {
  const [hasBeenSeen, setHasBeenSeen] = useState(false)
  useEffect(() => {
    if (!isWanted || hasBeenSeen || !ref.current) return
    const observer = new IntersectionObserver((entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) setHasBeenSeen(true)
    })
    observer.observe(ref.current)
    return () => observer.disconnect()
  }, [ref, isWanted, hasBeenSeen])
  return hasBeenSeen
}

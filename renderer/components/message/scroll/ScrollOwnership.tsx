import { createContext, type ReactNode, type RefObject, use, useCallback, useMemo } from 'react'

export type ScrollAlignment = 'start' | 'center' | 'end'

/** What the views inside a message may ask of the list that scrolls them. They never scroll it themselves. */
interface ScrollOwnership {
  scrollContainerRef: RefObject<HTMLElement | null>
  /** Stops following the newest text, and keeps the reader at this element. */
  requestReadingControl: (anchor: HTMLElement) => void
}

const Context = createContext<ScrollOwnership | undefined>(undefined)

export function ScrollOwnershipProvider({
  scrollContainerRef,
  requestReadingControl,
  children,
}: ScrollOwnership & { children: ReactNode }) {
  const value = useMemo(
    () => ({ scrollContainerRef, requestReadingControl }),
    [scrollContainerRef, requestReadingControl],
  )
  return <Context value={value}>{children}</Context>
}

/** Answers the element that scrolls the list; null outside of one. */
export function useMessageScrollContainer(): () => HTMLElement | null {
  const ownership = use(Context)
  return useCallback(() => ownership?.scrollContainerRef.current ?? null, [ownership])
}

/** For views that are about to change their height under the reader's eyes. */
export function useRequestScrollReadingControl(anchorRef: RefObject<HTMLElement | null>): () => void {
  const ownership = use(Context)
  return useCallback(() => {
    const anchor = anchorRef.current
    if (anchor && ownership?.scrollContainerRef.current?.contains(anchor))
      ownership.requestReadingControl(anchor)
  }, [ownership, anchorRef])
}

import { createContext, type ReactNode, type RefObject, use, useCallback, useMemo } from 'react'

import { nearestVerticalScrollContainer } from './wheel'

export type ScrollAlignment = 'start' | 'center' | 'end'

/** What the views inside a message may ask of the list that scrolls them. They never scroll it themselves. */
export interface ScrollOwnership {
  scrollContainerRef: RefObject<HTMLElement | null>
  /** Stops following the newest text, and keeps the reader at this element. */
  requestReadingControl: (anchor: HTMLElement) => void
  scrollToElement: (element: HTMLElement, alignment: ScrollAlignment) => void
  /** The user has turned the wheel: the next scroll is theirs. */
  notifyWheelIntent?: (delta: number) => void
  /** Answers whether the list has moved. */
  scrollByWheel?: (delta: number) => boolean
}

const Context = createContext<ScrollOwnership | undefined>(undefined)
const doNothing = () => {}

export function ScrollOwnershipProvider({
  scrollContainerRef,
  requestReadingControl = doNothing,
  scrollToElement = doNothing,
  notifyWheelIntent,
  scrollByWheel,
  children,
}: Partial<ScrollOwnership> & Pick<ScrollOwnership, 'scrollContainerRef'> & { children: ReactNode }) {
  const value = useMemo(
    () => ({ scrollContainerRef, requestReadingControl, scrollToElement, notifyWheelIntent, scrollByWheel }),
    [scrollContainerRef, requestReadingControl, scrollToElement, notifyWheelIntent, scrollByWheel],
  )
  return <Context value={value}>{children}</Context>
}

/** For areas in a message that scroll by themselves. Outside a list nothing happens, and the answers say so. */
export function useScrollRuntimeBoundary() {
  const ownership = use(Context)
  return useMemo(
    () => ({
      getScrollContainer: () => ownership?.scrollContainerRef.current ?? null,
      notifyWheelIntent(delta: number): boolean {
        ownership?.notifyWheelIntent?.(delta)
        return ownership?.notifyWheelIntent !== undefined
      },
      scrollByWheel: (delta: number): boolean => ownership?.scrollByWheel?.(delta) ?? false,
    }),
    [ownership],
  )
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

/** Brings an element of the list into sight; false for one that lies in an area with a scroll position of its own. */
export function useScrollRuntimeNavigation(): (element: HTMLElement, alignment: ScrollAlignment) => boolean {
  const ownership = use(Context)
  return useCallback(
    (element, alignment) => {
      const container = ownership?.scrollContainerRef.current
      if (
        !container?.contains(element) ||
        nearestVerticalScrollContainer(element.parentElement) !== container
      )
        return false
      ownership!.scrollToElement(element, alignment)
      return true
    },
    [ownership],
  )
}

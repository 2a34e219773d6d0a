import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react'

import { keepReadingPlace, returnToReadingPlace } from './readingPlaces'

/** Closer than this counts as at the end; zoomed pages have fractions of pixels. */
const NEAR = 24

/**
 * Keeps the end of a growing list in sight until the reader scrolls up, and again once they are back at the end. Who
 * comes back to a topic finds the place where they left it.
 * `scroller` holds one element, the content.
 */
export function useFollowEnd(scroller: RefObject<HTMLElement | null>, topicId: string) {
  const isFollowing = useRef(true)
  const lastTop = useRef(0)
  const [isAway, setIsAway] = useState(false)

  const follow = useCallback((next: boolean) => {
    isFollowing.current = next
    setIsAway(!next)
  }, [])

  const scroll = useCallback(() => {
    const element = scroller.current
    if (!element) return
    element.scrollTo({ top: element.scrollHeight })
    // The reader may scroll before the event of this comes.
    lastTop.current = element.scrollTop
  }, [scroller])

  useLayoutEffect(() => {
    const element = scroller.current!
    // oxlint-disable-next-line react/set-state-in-effect -- only the page knows whether the place is still there.
    follow(!returnToReadingPlace(topicId, element))
    if (isFollowing.current) scroll()
    const observer = new ResizeObserver(() => {
      if (isFollowing.current) scroll()
    })
    observer.observe(element)
    observer.observe(element.firstElementChild!)
    return () => {
      observer.disconnect()
      keepReadingPlace(topicId, element, isFollowing.current)
    }
  }, [scroller, topicId, follow, scroll])

  const goToEnd = useCallback(() => {
    follow(true)
    scroll()
  }, [follow, scroll])
  /** A view changes its height under the reader's eyes. */
  const stopFollowing = useCallback(() => follow(false), [follow])

  const onScroll = () => {
    const { scrollTop, scrollHeight, clientHeight } = scroller.current!
    const isUp = scrollTop < lastTop.current
    lastTop.current = scrollTop
    if (scrollHeight - scrollTop - clientHeight < NEAR) follow(true)
    else if (isUp) follow(false)
  }
  return { isAway, goToEnd, stopFollowing, onScroll }
}

import { useCallback, useEffect, useRef } from 'react'

import {
  nearestVerticalScrollContainer,
  useRequestScrollReadingControl,
  useMessageScrollContainer,
} from '../../scroll'

interface ScrollAnchorOptions {
  /** The change opens something to read: the list no longer follows the newest text. */
  enterReadingMode?: boolean
}

/** Lets a view change its height while the element with `anchorRef` stays where it is on the screen. */
export function useScrollAnchor() {
  const anchorRef = useRef<HTMLDivElement>(null)
  const getScrollContainer = useMessageScrollContainer()
  const requestReadingControl = useRequestScrollReadingControl(anchorRef)
  const frame = useRef(0)
  useEffect(() => () => cancelAnimationFrame(frame.current), [])

  const withScrollAnchor = useCallback(
    (change: () => void, { enterReadingMode = false }: ScrollAnchorOptions = {}) => {
      const anchor = anchorRef.current
      const scroller = anchor && nearestVerticalScrollContainer(anchor.parentElement)
      if (!scroller || scroller === getScrollContainer()) {
        // A list of messages keeps the reader's place by itself.
        if (enterReadingMode) requestReadingControl()
        change()
        return
      }
      const topBefore = anchor.getBoundingClientRect().top
      const offset = scroller.scrollTop
      change()
      frame.current = requestAnimationFrame(() => {
        scroller.scrollTop = offset + anchor.getBoundingClientRect().top - topBefore
      })
    },
    [getScrollContainer, requestReadingControl],
  )
  return { anchorRef, withScrollAnchor }
}

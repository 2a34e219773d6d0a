import { useEffect, useRef } from 'react'

const NEAR_END = 32

/** Keeps the end of growing text in view until the person scrolls away from it, and again once they are back. */
export function useFollowText() {
  const contentRef = useRef<HTMLDivElement>(null)
  const isAutoScrollEnabled = useRef(true)
  const lastScrollHeight = useRef(0)

  useEffect(() => {
    const content = contentRef.current!
    const observer = new MutationObserver(() => {
      if (isAutoScrollEnabled.current) content.scrollTop = content.scrollHeight
    })
    observer.observe(content, { childList: true, subtree: true, characterData: true })
    return () => observer.disconnect()
  }, [])

  const handleUserScroll = () => {
    const content = contentRef.current
    if (!content) return
    const { scrollTop, scrollHeight, clientHeight } = content
    const hasGrown = scrollHeight > lastScrollHeight.current
    lastScrollHeight.current = scrollHeight
    // Then it was the text that moved the view.
    if (hasGrown && isAutoScrollEnabled.current) return
    isAutoScrollEnabled.current = Math.abs(scrollHeight - scrollTop - clientHeight) < NEAR_END
  }
  return { contentRef, handleUserScroll }
}

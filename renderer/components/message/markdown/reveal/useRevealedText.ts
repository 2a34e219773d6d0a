import { useLayoutEffect, useRef, useState } from 'react'

import { useSmoothStream } from './useSmoothStream'

/** Reading more at once would hold up the window; the rest follows frame by frame. */
const MOST_AT_FIRST = 50_000

/** A text as far as it is to be shown: what was there at first at once, what arrives later at an even pace. */
export function useRevealedText(text: string, isStreaming: boolean): { text: string; isRevealing: boolean } {
  const [first] = useState(() => text.slice(0, MOST_AT_FIRST))
  const [shown, setShown] = useState(first)
  const { addChunk, reset } = useSmoothStream({
    onUpdate: setShown,
    streamDone: !isStreaming,
    initialText: first,
  })
  const received = useRef(first)
  const isRevealing = isStreaming || (shown !== text && text.startsWith(shown))

  useLayoutEffect(() => {
    const before = received.current
    if (text === before) return
    received.current = text
    if (isRevealing && text.startsWith(before)) addChunk(text.slice(before.length))
    else {
      reset(text)
      setShown(text)
    }
  }, [text, isRevealing, addChunk, reset])
  return { text: shown, isRevealing }
}

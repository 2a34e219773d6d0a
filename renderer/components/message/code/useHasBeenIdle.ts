import { useEffect, useState } from 'react'

/** The latest last: it stands at the end of the conversation, where the reader is. */
const waiting: (() => void)[] = []

function next(): void {
  waiting.pop()?.()
  if (waiting.length > 0) requestIdleCallback(next, { timeout: 200 })
}

/** False until the page has had nothing else to do. One component after the other gets its turn. */
export function useHasBeenIdle(): boolean {
  const [isIdle, setIsIdle] = useState(false)
  useEffect(() => {
    const turn = () => setIsIdle(true)
    if (waiting.push(turn) === 1) requestIdleCallback(next, { timeout: 200 })
    return () => {
      const index = waiting.indexOf(turn)
      if (index >= 0) waiting.splice(index, 1)
    }
  }, [])
  return isIdle
}

import { useEffect, useState } from 'react'

/** So long after a turn of the wheel the next one may still come. */
const SCROLLS_ON_MS = 150

/** The latest last: it stands at the end of the conversation, where the reader is. */
const waiting: (() => void)[] = []
let isAsked = false
let scrolledAt = -Infinity
addEventListener('wheel', () => (scrolledAt = performance.now()), { capture: true, passive: true })

function askForTurn(): void {
  if (isAsked || waiting.length === 0) return
  isAsked = true
  awaitIdleness()
}

function awaitIdleness(): void {
  requestIdleCallback(takeTurn, { timeout: 200 })
}

function takeTurn(): void {
  const rest = scrolledAt + SCROLLS_ON_MS - performance.now()
  if (rest > 0) {
    // Between two frames of a scroll there is no time for it, and most of what waits is soon out of sight.
    setTimeout(awaitIdleness, rest)
    return
  }
  isAsked = false
  waiting.pop()?.()
  askForTurn()
}

/** False until the page has had nothing else to do. One component after the other gets its turn. */
export function useHasBeenIdle(): boolean {
  const [isIdle, setIsIdle] = useState(false)
  useEffect(() => {
    const turn = () => setIsIdle(true)
    waiting.push(turn)
    askForTurn()
    return () => {
      const index = waiting.indexOf(turn)
      if (index >= 0) waiting.splice(index, 1)
    }
  }, [])
  return isIdle
}

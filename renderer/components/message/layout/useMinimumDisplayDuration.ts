import { useEffect, useRef, useState } from 'react'

interface MinimumDisplayOptions<Value> {
  enabled: boolean
  /** Values with the same key look the same. */
  getKey: (value: Value) => unknown
  minimumDurationMs: number
  /** Changes that can't wait. */
  shouldBypass?: (displayed: Value, next: Value) => boolean
}

/** The value to show, so that none is gone before it could be read. What comes and goes meanwhile is left out. */
export function useMinimumDisplayDuration<Value>(
  next: Value,
  { enabled, getKey, minimumDurationMs, shouldBypass }: MinimumDisplayOptions<Value>,
): Value {
  const [displayed, setDisplayed] = useState(next)
  const isImmediate =
    getKey(displayed) === getKey(next) || !enabled || Boolean(shouldBypass?.(displayed, next))
  if (isImmediate && !Object.is(displayed, next)) setDisplayed(() => next)

  const shown = isImmediate ? next : displayed
  const shownKey = getKey(shown)
  const shownSince = useRef(0)
  useEffect(() => {
    shownSince.current = performance.now()
  }, [shownKey])
  useEffect(() => {
    if (isImmediate) return undefined
    const timeLeft = shownSince.current + minimumDurationMs - performance.now()
    const timer = setTimeout(() => setDisplayed(() => next), Math.max(0, timeLeft))
    return () => clearTimeout(timer)
  }, [next, isImmediate, minimumDurationMs])
  return shown
}

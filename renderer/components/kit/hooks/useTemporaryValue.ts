import { useCallback, useEffect, useState } from 'react'

/** A value that returns to its default by itself, such as the "copied" mark of a button. */
export function useTemporaryValue<T>(
  defaultValue: T,
  duration = 2000,
): [value: T, setTemporaryValue: (value: T) => void] {
  // A new object at each call, so that setting the same value again restarts the timer.
  const [temporary, setTemporary] = useState<{ value: T } | null>(null)

  useEffect(() => {
    if (!temporary) return
    const timer = setTimeout(setTemporary, duration, null)
    return () => clearTimeout(timer)
  }, [temporary, duration])

  const setTemporaryValue = useCallback(
    (value: T) => setTemporary(Object.is(value, defaultValue) ? null : { value }),
    [defaultValue],
  )
  return [temporary ? temporary.value : defaultValue, setTemporaryValue]
}

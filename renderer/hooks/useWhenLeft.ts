import { useInsertionEffect } from 'react'

import { useLatest } from './useLatest'

/**
 * Runs when the component unmounts for good or its window closes: the last moment to save what is typed in it. Hiding a
 * tab doesn't count.
 */
export function useWhenLeft(run: (isWindowClosing: boolean) => void): void {
  const latest = useLatest(run)
  // Insertion effects are the only ones that stay active while a tab is hidden.
  useInsertionEffect(() => {
    const close = () => latest.current(true)
    window.addEventListener('beforeunload', close)
    return () => {
      window.removeEventListener('beforeunload', close)
      // Deferred, because React accepts no state changes while it commits its own.
      queueMicrotask(() => latest.current(false))
    }
  }, [latest])
}

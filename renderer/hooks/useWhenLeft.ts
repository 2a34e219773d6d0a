import { useInsertionEffect } from 'react'

import { useLatest } from './useLatest'

/**
 * Runs when the caller goes away for good or its window closes: the last moment to store what is typed in it. A tab
 * that is only hidden still has it.
 */
export function useWhenLeft(run: (isWindowClosing: boolean) => void): void {
  const latest = useLatest(run)
  // The only effects that outlast the hiding of a tab.
  useInsertionEffect(() => {
    const close = () => latest.current(true)
    window.addEventListener('beforeunload', close)
    return () => {
      window.removeEventListener('beforeunload', close)
      // React takes no changes until its own are made.
      queueMicrotask(() => latest.current(false))
    }
  }, [latest])
}

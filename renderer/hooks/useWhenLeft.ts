import { useInsertionEffect } from 'react'

import { useLatest } from './useLatest'

/**
 * Runs when the caller goes away for good or its window closes: the last moment to store what is typed in it. A tab
 * that is only hidden still has it.
 */
export function useWhenLeft(run: () => void): void {
  const latest = useLatest(run)
  // The only effects that outlast the hiding of a tab.
  useInsertionEffect(() => {
    const leave = () => latest.current()
    window.addEventListener('beforeunload', leave)
    return () => {
      window.removeEventListener('beforeunload', leave)
      // React takes no changes until its own are made.
      queueMicrotask(leave)
    }
  }, [latest])
}

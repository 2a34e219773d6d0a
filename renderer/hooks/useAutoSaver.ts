import { useEffect, useSyncExternalStore } from 'react'

import type { AutoSavedState, AutoSaver } from './AutoSaver'

/** The record as it is edited; nothing of it is lost when the editor goes away, or the window does. */
export function useAutoSaver<Values extends object, Patch>(
  saver: AutoSaver<Values, Patch>,
): AutoSavedState<Values> {
  useEffect(() => {
    const { flush } = saver
    window.addEventListener('beforeunload', flush)
    return () => {
      window.removeEventListener('beforeunload', flush)
      void flush()
    }
  }, [saver])
  return useSyncExternalStore(saver.subscribe, saver.getState)
}

import { useEffect, useSyncExternalStore } from 'react'

import type { AutoSavedState, AutoSaver } from './AutoSaver'

/** The state of a record with autosave. Unsaved changes are saved when the component unmounts or the window closes. */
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

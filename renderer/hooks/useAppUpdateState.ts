import type { MemoryCacheSchema } from '@shared/data/cache'
import { useCallback } from 'react'

import { useCache } from './useCache'

type AppUpdateState = MemoryCacheSchema['app.dist.update_state']

/** What this window knows of a new version of the program. */
export function useAppUpdateState() {
  const [appUpdateState, setState] = useCache('app.dist.update_state')
  const updateAppUpdateState = useCallback(
    (changes: Partial<AppUpdateState>) => setState((state) => ({ ...state, ...changes })),
    [setState],
  )
  return { appUpdateState, updateAppUpdateState }
}

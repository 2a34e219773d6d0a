import { DefaultMemoryCache, type MemoryCacheSchema } from '@shared/data/cache'
import { useCallback } from 'react'

import { useCache } from './useCache'

type AppUpdateState = MemoryCacheSchema['app.dist.update_state']

/** State of the program's update, as far as this window knows it. */
export function useAppUpdateState() {
  const [appUpdateState, setState] = useCache('app.dist.update_state')
  const updateAppUpdateState = useCallback(
    (change: Partial<AppUpdateState>) =>
      setState((state) => ({ ...(state ?? DefaultMemoryCache['app.dist.update_state']), ...change })),
    [setState],
  )
  return { appUpdateState, updateAppUpdateState }
}

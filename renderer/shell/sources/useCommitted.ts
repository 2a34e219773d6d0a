import { useState } from 'react'

import { shallowEqual } from '@renderer/hooks/useCache'

interface RawState {
  enabled: boolean
  isFullyLoaded: boolean
  /** Anything of it is being read again. */
  isRefreshing: boolean
  error: Error | undefined
}

/**
 * What a list shows while its data is read again: the last complete state, so that nothing flickers. It stays when the
 * source is switched off.
 */
export function useCommitted<Data extends object>(data: Data, raw: RawState) {
  const { enabled, isFullyLoaded, isRefreshing, error } = raw
  const [committed, setCommitted] = useState<Data>()
  const isReady = enabled && isFullyLoaded && !isRefreshing && !error
  if (isReady && !shallowEqual(committed, data)) setCommitted(data)

  const isCold = committed === undefined
  return {
    committed,
    isColdLoading: enabled && isCold,
    isBackgroundRefreshing: enabled && !isCold && (isRefreshing || (!error && !isFullyLoaded)),
    /** Before there is anything to show. */
    error: isCold ? error : undefined,
    /** Of data that is shown and may be old. */
    refreshError: isCold ? undefined : error,
  }
}

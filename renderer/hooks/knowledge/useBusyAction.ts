import { toError } from '@shared/utils/errorMessage'
import { useCallback, useState } from 'react'

import { useLatest } from '../useLatest'

/** Adds to an async function the state that a form shows: whether it is running, and the error of its last call. */
export function useBusyAction<Args extends unknown[], Result>(
  action: (...args: Args) => Promise<Result>,
): { run: (...args: Args) => Promise<Result>; isBusy: boolean; error: Error | undefined } {
  const [isBusy, setIsBusy] = useState(false)
  const [error, setError] = useState<Error>()
  const latest = useLatest(action)
  const run = useCallback(
    async (...args: Args): Promise<Result> => {
      setError(undefined)
      setIsBusy(true)
      try {
        return await latest.current(...args)
      } catch (failure) {
        const normalized = toError(failure)
        setError(normalized)
        throw normalized
      } finally {
        setIsBusy(false)
      }
    },
    [latest],
  )
  return { run, isBusy, error }
}

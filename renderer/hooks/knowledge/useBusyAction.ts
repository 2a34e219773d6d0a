import { toError } from '@shared/utils/errorMessage'
import { useCallback, useState } from 'react'

import { useLatest } from '../useLatest'

/** An operation with the state that a form shows: whether it runs, and how it failed last. */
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

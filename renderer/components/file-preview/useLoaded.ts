import { toError } from '@shared/utils/errorMessage'
import { useEffect, useEffectEvent, useState } from 'react'

type Loaded<Value> =
  | { status: 'loading' }
  | { status: 'ready'; value: Value }
  | { status: 'error'; error: Error }

const LOADING = { status: 'loading' } as const

/**
 * What `load` answers for a key. It runs once for each key, also when the tab is hidden and shown again, and what comes
 * after the key has changed is dropped.
 */
export function useLoaded<Value>(key: string, load: () => Promise<Value>): Loaded<Value> {
  const [known, setKnown] = useState<{ key: string; outcome: Loaded<Value> }>()
  const start = useEffectEvent(load)
  const isKnown = known?.key === key
  useEffect(() => {
    if (isKnown) return
    let isCurrent = true
    const keep = (outcome: Loaded<Value>) => {
      if (isCurrent) setKnown({ key, outcome })
    }
    start().then(
      (value) => keep({ status: 'ready', value }),
      (error: unknown) => keep({ status: 'error', error: toError(error) }),
    )
    return () => void (isCurrent = false)
  }, [key, isKnown])
  return isKnown ? known.outcome : LOADING
}

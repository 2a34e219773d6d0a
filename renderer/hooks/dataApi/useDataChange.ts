import type { DataApiPath } from '@shared/data/api'
import { useEffect, useEffectEvent, useRef } from 'react'

import { type DataChangeListener, dataApiService } from '@renderer/services/dataApi/DataApiService'

const SEPARATOR = '\0'

/**
 * Listens to data changes at these path templates, whichever window made them. Changes that happen while the component
 * is hidden are reported when it shows again.
 */
export function useDataChange(
  endpoints: DataApiPath | readonly DataApiPath[],
  listener: DataChangeListener,
): void {
  const onChange = useEffectEvent(listener)
  const hiddenSince = useRef<number>(undefined)
  const joined = [endpoints].flat().join(SEPARATOR)

  useEffect(() => {
    if (!joined) return
    const followed = joined.split(SEPARATOR) as DataApiPath[]
    const missed =
      hiddenSince.current === undefined ? [] : dataApiService.getChangesSince(hiddenSince.current, followed)
    if (missed.length) onChange(missed)

    const stop = dataApiService.onDataChanged(followed, (effects) => onChange(effects))
    return () => {
      hiddenSince.current = dataApiService.getChangeMark()
      stop()
    }
  }, [joined])
}

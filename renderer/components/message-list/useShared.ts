import { useState } from 'react'

import { shallowEqual } from '@renderer/hooks/useCache'

/** The earlier value while the new one holds the same, one level deep. */
export function useShared<Value>(value: Value): Value {
  const [shared, setShared] = useState(value)
  if (shallowEqual(shared, value)) return shared
  setShared(value)
  return value
}

import { useState } from 'react'

import { shallowEqual } from '@renderer/hooks/useCache'

/** The earlier value while the new one holds the same, one level deep. */
export function useShared<Value>(value: Value): Value {
  // Large values are compared once, not with every drawing.
  const [known, setKnown] = useState({ value, shared: value })
  if (Object.is(known.value, value)) return known.shared
  const shared = shallowEqual(known.shared, value) ? known.shared : value
  setKnown({ value, shared })
  return shared
}

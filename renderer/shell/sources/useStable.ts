import { useState } from 'react'

import { shallowEqual } from '@renderer/hooks/useCache'

/** The same record until one of its fields changes, for contexts: whoever reads them is drawn again with each new one. */
export function useStable<Value extends object>(value: Value): Value {
  const [kept, setKept] = useState(value)
  if (shallowEqual(kept, value)) return kept
  setKept(value)
  return value
}

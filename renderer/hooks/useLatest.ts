import { type RefObject, useInsertionEffect, useRef } from 'react'

/** The value of the latest render, for callbacks that must not change with it. */
export function useLatest<Value>(value: Value): Readonly<RefObject<Value>> {
  const ref = useRef(value)
  useInsertionEffect(() => {
    ref.current = value
  })
  return ref
}

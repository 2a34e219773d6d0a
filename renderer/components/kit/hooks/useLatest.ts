import { type RefObject, useLayoutEffect, useRef } from 'react'

/** Keeps the value of the last render at hand for listeners that outlive it. */
export function useLatest<T>(value: T): Readonly<RefObject<T>> {
  const latest = useRef(value)
  useLayoutEffect(() => {
    latest.current = value
  })
  return latest
}

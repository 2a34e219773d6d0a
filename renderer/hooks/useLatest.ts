import { type RefObject, useInsertionEffect, useRef, useState } from 'react'

/** The value of the latest render, for callbacks that must not change with it. */
export function useLatest<Value>(value: Value): Readonly<RefObject<Value>> {
  const ref = useRef(value)
  useInsertionEffect(() => {
    ref.current = value
  })
  return ref
}

type Actions = Record<string, (...args: never[]) => unknown>

/** Functions that stay the same in every render, for contexts. Each calls the function of the latest render. */
export function useSteadyActions<Given extends Actions>(actions: Given): Given {
  const latest = useLatest(actions)
  const [steady] = useState(() => {
    const steadily =
      (name: string) =>
      (...args: never[]) =>
        latest.current[name]!(...args)
    return Object.fromEntries(Object.keys(actions).map((name) => [name, steadily(name)])) as Given
  })
  return steady
}

import { parseJSON } from '@shared/utils/parseJson'
import { type Dispatch, type SetStateAction, useEffect, useInsertionEffect, useState } from 'react'

import { keepText } from '@renderer/services/keepText'
import { isDeepEqual } from '@renderer/services/shareStructure'

/**
 * What a form holds. When its window closes over it or the program breaks off, the next opening of the same form goes
 * on from there. The name says which form it is, and of which record. Not for forms that ask for secrets: the text lies
 * on the disk as it is.
 */
export function useFormDraft<Values extends object>(
  name: string,
  initial: Values | (() => Values),
): [Values, Dispatch<SetStateAction<Values>>] {
  const key = `zentri.form.${name}`
  const [stored] = useState(initial)
  const [start] = useState<Values>(() => ({
    ...stored,
    ...(parseJSON(localStorage.getItem(key) ?? '') as Partial<Values> | undefined),
  }))
  const [values, setValues] = useState(start)
  const [isKept, setIsKept] = useState(false)
  // The only effects that outlast the hiding of a tab.
  useInsertionEffect(() => {
    const closed = Promise.withResolvers<void>()
    void navigator.locks.request(key, { ifAvailable: true }, async (lock) => {
      // The text belongs to the same form in another tab or window, which is still open.
      if (!lock) return setValues((now) => (now === start ? stored : now))
      setIsKept(true)
      await closed.promise
      keepText(key, undefined)
    })
    return closed.resolve
  }, [key, start, stored])
  useEffect(() => {
    if (!isKept) return
    // The rest may be stored anew before somebody comes back to it.
    const changes = Object.entries(values).filter(
      ([field, value]) => !isDeepEqual(value, stored[field as keyof Values]),
    )
    keepText(key, changes.length > 0 ? JSON.stringify(Object.fromEntries(changes)) : undefined)
  }, [isKept, key, values, stored])
  return [values, setValues]
}

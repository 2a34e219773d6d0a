import { parseJSON } from '@shared/utils/parseJson'
import { type Dispatch, type SetStateAction, useEffect, useInsertionEffect, useState } from 'react'

import { keepText } from '@renderer/services/keepText'
import { isDeepEqual } from '@renderer/services/shareStructure'

/**
 * Values of a form that outlast its window and a crash: when the same form is opened again, it continues with them.
 * `name` identifies the form and its record. Not for forms that ask for secrets, because the text is stored in the
 * clear.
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
  // Insertion effects are the only ones that stay active while a tab is hidden.
  useInsertionEffect(() => {
    const closed = Promise.withResolvers<void>()
    void navigator.locks.request(key, { ifAvailable: true }, async (lock) => {
      // The draft belongs to the same form in another tab or window, which is still open.
      if (!lock) return setValues((now) => (now === start ? stored : now))
      setIsKept(true)
      await closed.promise
      keepText(key, undefined)
    })
    return closed.resolve
  }, [key, start, stored])
  useEffect(() => {
    if (!isKept) return
    // Only changed fields are kept, since the others may be updated before the form is opened again.
    const changes = Object.entries(values).filter(
      ([field, value]) => !isDeepEqual(value, stored[field as keyof Values]),
    )
    keepText(key, changes.length > 0 ? JSON.stringify(Object.fromEntries(changes)) : undefined)
  }, [isKept, key, values, stored])
  return [values, setValues]
}

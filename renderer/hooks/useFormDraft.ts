import { parseJSON } from '@shared/utils/parseJson'
import { type Dispatch, type SetStateAction, useEffect, useInsertionEffect, useState } from 'react'

import { keepText } from '@renderer/services/keepText'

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
  const [values, setValues] = useState<Values>(() => ({
    ...stored,
    ...(parseJSON(localStorage.getItem(key) ?? '') as Partial<Values> | undefined),
  }))
  useEffect(() => {
    const text = JSON.stringify(values)
    keepText(key, text === JSON.stringify(stored) ? undefined : text)
  }, [key, values, stored])
  // The only effects that outlast the hiding of a tab: the form was closed, and its window stays.
  useInsertionEffect(() => () => keepText(key, undefined), [key])
  return [values, setValues]
}

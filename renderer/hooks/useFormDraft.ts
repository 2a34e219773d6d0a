import { parseJSON } from '@shared/utils/parseJson'
import { type Dispatch, type SetStateAction, useInsertionEffect, useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { useLatest } from './useLatest'

const logger = loggerService.withContext('FormDraft')

/**
 * What a form holds. When its window closes over it, the next opening of the same form goes on from there. The name says
 * which form it is, and of which record. Not for forms that ask for secrets: the text lies on the disk as it is.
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
  const latest = useLatest(values)
  // The only effects that outlast the hiding of a tab.
  useInsertionEffect(() => {
    const keep = () => {
      const text = JSON.stringify(latest.current)
      if (text === JSON.stringify(stored)) return
      try {
        localStorage.setItem(key, text)
      } catch (error) {
        logger.warn('What was typed in a form could not be kept', error as Error)
      }
    }
    localStorage.removeItem(key)
    window.addEventListener('beforeunload', keep)
    return () => {
      window.removeEventListener('beforeunload', keep)
      // The window may have stayed, and the form was closed in it.
      localStorage.removeItem(key)
    }
  }, [key, latest, stored])
  return [values, setValues]
}

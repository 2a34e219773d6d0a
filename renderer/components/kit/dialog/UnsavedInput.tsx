import { createContext, useContext, useInsertionEffect } from 'react'

/**
 * Stands around forms that may be dropped, as dialogs and tabs do, and hears of each that holds something typed and not
 * stored, until the function that it gives back is called. Then it is time for `askToDrop`.
 */
export const UnsavedInputContext = createContext<() => () => void>(() => () => {})

/**
 * Stands in a form that is stored with a button. Once something was typed, Escape, a press beside its dialog, the
 * dialog's cross and the closing of its tab ask first; a button that cancels doesn't.
 */
export function UnsavedInput({ when }: { when: boolean }) {
  const hold = useContext(UnsavedInputContext)
  // The only effects that outlast the hiding of a tab.
  useInsertionEffect(() => (when ? hold() : undefined), [hold, when])
  return null
}

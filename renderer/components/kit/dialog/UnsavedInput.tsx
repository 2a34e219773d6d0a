import { createContext, useContext, useInsertionEffect } from 'react'

/**
 * Registers unsaved input with the dialog or tab around a form; the returned function unregisters it. While any is
 * registered, closing the dialog or tab asks first, with `askToDrop`.
 */
export const UnsavedInputContext = createContext<() => () => void>(() => () => {})

/**
 * Marks the form around it as having unsaved input. Escape, a click outside the dialog, its close button and closing
 * the tab then ask for confirmation; a cancel button doesn't.
 */
export function UnsavedInput({ when }: { when: boolean }) {
  const hold = useContext(UnsavedInputContext)
  // Insertion effects are the only ones that stay active while a tab is hidden.
  useInsertionEffect(() => (when ? hold() : undefined), [hold, when])
  return null
}

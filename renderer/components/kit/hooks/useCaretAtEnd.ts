import { type RefObject, useLayoutEffect } from 'react'

/** Puts the cursor at the end of the text when a text area mounts; the browser would put it at the start. */
export function useCaretAtEnd(field: RefObject<HTMLTextAreaElement | null>): void {
  useLayoutEffect(() => {
    const { selectionEnd, value } = field.current!
    if (selectionEnd === 0) field.current!.setSelectionRange(value.length, value.length)
  }, [field])
}

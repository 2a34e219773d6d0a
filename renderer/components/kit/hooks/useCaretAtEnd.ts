import { type RefObject, useLayoutEffect } from 'react'

/** Who comes back to a text that was begun goes on at its end; the browser would write in front of it. */
export function useCaretAtEnd(field: RefObject<HTMLTextAreaElement | null>): void {
  useLayoutEffect(() => {
    const { selectionEnd, value } = field.current!
    if (selectionEnd === 0) field.current!.setSelectionRange(value.length, value.length)
  }, [field])
}

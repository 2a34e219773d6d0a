import { type RefObject, useEffect, useRef } from 'react'

/** A field that is there only while something is edited takes the focus away with it; the keyboard then goes on at `next`. */
export function useFocusAfterEdit(isEditing: boolean, next: RefObject<HTMLElement | null>): void {
  const wasEditing = useRef(false)
  useEffect(() => {
    if (wasEditing.current && !isEditing && document.activeElement === document.body) {
      next.current?.focus({ preventScroll: true })
    }
    wasEditing.current = isEditing
  }, [isEditing, next])
}

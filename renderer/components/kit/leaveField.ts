/**
 * Takes the focus out of the field that is typed in. Many are stored when they are left, and don't hear of it when they
 * only go away.
 */
export function leaveField(): void {
  const field = document.activeElement
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) field.blur()
}

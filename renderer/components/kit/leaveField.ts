/** Blurs the focused text field. Many fields are saved on blur, which browsers don't report when a field is removed. */
export function leaveField(): void {
  const field = document.activeElement
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) field.blur()
}

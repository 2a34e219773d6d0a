/** As if it was typed, so that Ctrl+Z brings back what stood there. Answers whether the browser did it. */
export function typeInto(field: HTMLTextAreaElement, text: string): boolean {
  const before = document.activeElement
  field.focus()
  field.select()
  const isTyped = document.execCommand('insertText', false, text)
  // Who writes elsewhere by now goes on there.
  if (before instanceof HTMLElement && before.matches('input, textarea, [contenteditable]')) before.focus()
  return isTyped
}

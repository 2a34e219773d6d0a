/** The browser types each line by itself, and stands still for a minute over ten thousand. */
const MOST_LINES = 100

/**
 * As if it was typed, so that Ctrl+Z brings back what stood there. Answers whether the browser did it: for a long text it only
 * makes room.
 */
export function typeInto(field: HTMLTextAreaElement, text: string): boolean {
  const before = document.activeElement
  field.focus()
  field.select()
  const isShort = text.split('\n', MOST_LINES + 1).length <= MOST_LINES
  const isTyped = isShort && document.execCommand('insertText', false, text)
  if (!isTyped) document.execCommand('delete')
  // Who writes elsewhere by now goes on there.
  if (before instanceof HTMLElement && before.matches('input, textarea, [contenteditable]')) before.focus()
  return isTyped
}

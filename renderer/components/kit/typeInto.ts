/**
 * Most lines that are inserted as if typed: the browser inserts them one by one, and ten thousand freeze it for a
 * minute.
 */
const MOST_LINES = 100

/**
 * Replaces the text of a field as if it was typed, so that Ctrl+Z restores the old one. Returns false if the text is
 * too long for that: the field is only emptied then, and the caller has to fill it.
 */
export function typeInto(field: HTMLTextAreaElement, text: string): boolean {
  const before = document.activeElement
  field.focus()
  field.select()
  const isShort = text.split('\n', MOST_LINES + 1).length <= MOST_LINES
  const isTyped = isShort && document.execCommand('insertText', false, text)
  if (!isTyped) document.execCommand('delete')
  // Returns the focus to a text that the user is editing elsewhere.
  if (before instanceof HTMLElement && before.matches('input, textarea, [contenteditable]')) before.focus()
  return isTyped
}

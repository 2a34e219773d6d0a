/** What takes the keys for itself. */
const OTHERS =
  'input, textarea, select, [contenteditable=true], [role=dialog], [role=alertdialog], [role=menu]'
/** Stands in the composer's place and has the focus only because the composer had it. */
const SUBSTITUTE = '[data-composer-override-layer]'

/** Whoever presses a key without having chosen a field means the conversation. */
export const isLooseKey = ({ defaultPrevented, target }: Event): boolean =>
  !defaultPrevented && !(target as HTMLElement).closest(OTHERS)

/** Elsewhere the space bar scrolls, and presses buttons. */
export function isLooseLetter(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey, target } = event
  if (!isLooseKey(event) || ctrlKey || metaKey || altKey) return false
  const isWriting = (target as HTMLElement).matches(SUBSTITUTE)
  return key === ' ' || key === 'Backspace' ? isWriting : key.length === 1
}

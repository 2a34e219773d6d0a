import { isTabPressed } from '@renderer/components/kit'

/** What takes the keys for itself. */
const OTHERS =
  'input, textarea, select, [contenteditable=true], [role=dialog], [role=alertdialog], [role=menu]'
/** Orca hands on all letters there, also those that are its own commands, such as H for the next heading. */
const OPENERS = '[aria-haspopup], [aria-expanded]'

/** Where Tab has led, unless it was pressed in the middle of a text. */
let tabbedTo: EventTarget | null = null
document.addEventListener('focusin', ({ target, relatedTarget }) => {
  const isFromText = (relatedTarget as Element | null)?.matches('[contenteditable=true]')
  tabbedTo = isTabPressed() && !isFromText ? target : null
})

/** Whoever presses a key without having chosen a field means the conversation. */
export const isLooseKey = ({ defaultPrevented, target }: Event): boolean =>
  !defaultPrevented && !(target as HTMLElement).closest(OTHERS)

/** Whether a key pressed outside of all fields types a character. The space bar doesn't: it scrolls, and presses buttons. */
export function isLooseLetter(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey, target } = event
  if (!isLooseKey(event) || ctrlKey || metaKey || altKey) return false
  const element = target as HTMLElement
  if (element === tabbedTo && element.matches(OPENERS)) return false
  return key.length === 1 && key !== ' '
}

import { isTabPressed } from '@renderer/components/kit'

/** What takes the keys for itself. */
const OTHERS =
  'input, textarea, select, [contenteditable=true], [role=dialog], [role=alertdialog], [role=menu]'
/** Stands in the composer's place and has the focus only because the composer had it. */
const SUBSTITUTE = '[data-composer-override-layer]'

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

/** Elsewhere the space bar scrolls, and presses buttons. */
export function isLooseLetter(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey, target } = event
  if (!isLooseKey(event) || ctrlKey || metaKey || altKey) return false
  const element = target as HTMLElement
  if (element === tabbedTo && element.matches(OPENERS)) return false
  const isWriting = element.matches(SUBSTITUTE)
  return key === ' ' || key === 'Backspace' ? isWriting : key.length === 1
}

export const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'])

/** Only `element` hears of the key, where the focus is by now, and with it what the browser does with that key. */
export function passOn(event: KeyboardEvent, element: HTMLElement): void {
  event.stopImmediatePropagation()
  if (!element.dispatchEvent(new KeyboardEvent('keydown', event))) event.preventDefault()
}

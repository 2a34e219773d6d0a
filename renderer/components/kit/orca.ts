import { BUTTONS, COMPOSER, DIALOGS, PAGE, type Place } from './keyboardPlace'
import { isSaying, say } from './say'

/**
 * Announces the focus changes that Orca, the screen reader of Linux, misses. Loaded by `keyboardPlace.ts`, on Linux
 * only.
 */

/** The focused element that was last reported to `hear`. */
let heard: Place | undefined
const heardLayers = new WeakSet<Element>()

/** Announces a new focus when the control that had it before was removed, since Orca is silent then. */
export function hear(to: Place | undefined, isByKeyboard: boolean): void {
  const from = heard
  if (!to || from === to) return
  heard = to
  const { control, layer } = to
  const isNewLayer = layer !== null && !heardLayers.has(layer)
  if (isNewLayer) heardLayers.add(layer)
  if (!isByKeyboard || !from || from.control.isConnected || isSaidAnyway(control, from)) return
  void sayAgain(control)
  if (isNewLayer) sayQuestion(layer)
  else sayButton()
}

/**
 * Whether Orca announces a new focus by itself: on a composer unless it follows a dialog, on whatever follows a
 * composer, on a field after a disabled control (which had lost the focus earlier), and after a closed tab.
 */
const isSaidAnyway = (control: HTMLElement, last: Place): boolean =>
  (control.isContentEditable && !last.layer?.matches(DIALOGS)) ||
  last.control.closest(COMPOSER) !== null ||
  (last.control.matches(':disabled') && !control.matches(BUTTONS)) ||
  last.control.closest(PAGE)?.isConnected === false

/** Time until Orca has noticed a change of the page. */
const NOTICED_MS = 200

/**
 * Makes Orca notice the focused field. It misses a field that gets the focus just when the control that had it is
 * removed, and takes typed text for its own commands. ARIA attributes send it to another element for a moment and back;
 * the focus itself doesn't move.
 */
export async function sayAgain(field: HTMLElement): Promise<void> {
  if (!field.matches('input, textarea, [contenteditable=true], [role=combobox]')) return
  await delay(NOTICED_MS)
  if (document.activeElement !== field || field.hasAttribute('aria-activedescendant')) return
  const beside = document.createElement('span')
  beside.id = 'beside-the-keyboard'
  document.body.append(beside)
  const names = ['aria-controls', 'aria-activedescendant'].filter((name) => !field.hasAttribute(name))
  names.forEach((name) => field.setAttribute(name, beside.id))
  await delay(NOTICED_MS)
  for (const name of names) if (field.getAttribute(name) === beside.id) field.removeAttribute(name)
  await delay(NOTICED_MS)
  beside.remove()
}

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Cancels the announcement of the previous button, when the focus has moved on before it was read. */
let stopSayingButton = () => {}

/** Announces the focused button. Orca is silent about one that gets the focus from a removed element. */
export function sayButton(): void {
  stopSayingButton()
  const control = document.activeElement as HTMLElement
  if (isSaying() || !control.matches(BUTTONS)) return
  // Something else may have the focus by then.
  stopSayingButton = say(() => (document.activeElement === control ? nameOf(control) : ''))
}

/** The accessible name of a control; that of a switch is in a label beside it. */
function nameOf(control: HTMLElement): string {
  const labels = control.ariaLabelledByElements ?? (control as HTMLButtonElement).labels ?? []
  const words = [...labels].map((label) => (label as HTMLElement).innerText).join(' ')
  return control.ariaLabel ?? (words || control.innerText)
}

// Orca is also silent about the focused button when the user returns from another window.
window.addEventListener('focus', sayButton)

/** Announces the text and the focused button of a dialog that was opened from a menu, which is removed by then. */
function sayQuestion(layer: Element): void {
  const control = document.activeElement as HTMLElement
  if (!control.matches(BUTTONS)) return
  const parts = [...(layer.ariaLabelledByElements ?? []), ...(layer.ariaDescribedByElements ?? [])]
  const words = parts.map((part) => (part as HTMLElement).innerText)
  say(() => [layer.ariaLabel, ...words, nameOf(control)].filter(Boolean).join('\n'))
}

/** Announces a list row when its content opens beside the list, while the focus stays on the row. */
export function sayOpened(control: HTMLElement): void {
  const isHere = () => document.activeElement === control
  if (!isHere() || isSaying() || !control.ariaCurrent || control.ariaCurrent === 'false') return
  say(() => (isHere() ? (control.ariaLabel ?? control.innerText) : ''))
}

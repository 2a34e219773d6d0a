import { BUTTONS, COMPOSER, DIALOGS, PAGE, type Place } from './keyboardPlace'
import { isSaying, say } from './say'

/**
 * What Orca, the screen reader of Linux, must be told about the keyboard's place, since it stays silent about it.
 * `keyboardPlace.ts` loads this file, and on Linux alone.
 */

/** The one of which it knows. */
let heard: Place | undefined
const heardLayers = new WeakSet<Element>()

/** It is silent if the control that led to another one is gone. */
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
 * A composer is silent only after a dialog, and not where it follows another one or an agent's question. What was disabled
 * had lost the keyboard before it went, and a closed tab goes with its whole page.
 */
const isSaidAnyway = (control: HTMLElement, last: Place): boolean =>
  (control.isContentEditable && !last.layer?.matches(DIALOGS)) ||
  last.control.closest(COMPOSER) !== null ||
  (last.control.matches(':disabled') && !control.matches(BUTTONS)) ||
  last.control.closest(PAGE)?.isConnected === false

/** Until it has noticed a change of the page. */
const NOTICED_MS = 200

/**
 * It stays silent about a field that gets the keyboard in the very moment in which the control goes that led to it, and takes
 * what is typed for its own commands. So it is sent beside it a little later, and comes back to it. The focus itself doesn't
 * move.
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

/** So that a button can take the place of the one before, which is gone before it is said. */
let stopSayingButton = () => {}

/** It is silent about a button that gets the keyboard from what is gone by then. */
export function sayButton(): void {
  stopSayingButton()
  const control = document.activeElement as HTMLElement
  if (isSaying() || !control.matches(BUTTONS)) return
  // Something else may have taken the keyboard by then.
  stopSayingButton = say(() => (document.activeElement === control ? nameOf(control) : ''))
}

/** A switch has its name beside it. */
function nameOf(control: HTMLElement): string {
  const labels = control.ariaLabelledByElements ?? (control as HTMLButtonElement).labels ?? []
  const words = [...labels].map((label) => (label as HTMLElement).innerText).join(' ')
  return control.ariaLabel ?? (words || control.innerText)
}

// Also about the one at which somebody goes on who comes back from another window.
window.addEventListener('focus', sayButton)

/** The same for the question of a dialog that a menu has opened, which is gone by then. */
function sayQuestion(layer: Element): void {
  const control = document.activeElement as HTMLElement
  if (!control.matches(BUTTONS)) return
  const parts = [...(layer.ariaLabelledByElements ?? []), ...(layer.ariaDescribedByElements ?? [])]
  const words = parts.map((part) => (part as HTMLElement).innerText)
  say(() => [layer.ariaLabel, ...words, nameOf(control)].filter(Boolean).join('\n'))
}

/** A list that keeps the keyboard has opened something beside it, which others see. */
export function sayOpened(control: HTMLElement): void {
  const isHere = () => document.activeElement === control
  if (!isHere() || isSaying() || !control.ariaCurrent || control.ariaCurrent === 'false') return
  say(() => (isHere() ? (control.ariaLabel ?? control.innerText) : ''))
}

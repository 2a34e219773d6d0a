import type * as Orca from './orca'
import { isLinux } from './platform'
import { say } from './say'

/**
 * Keeps the keyboard's place in the window. What had it often goes: a row is deleted, a field closes once its name is
 * written, a menu has done its work. The keyboard then goes on at the same control of the next row or of the one before,
 * else at what lies around, else where it was before. Nobody has to do anything for it; who gives the keyboard to
 * something of their own choice has the last word.
 */

export interface Place {
  control: HTMLElement
  layer: Element | null
  /** Where it was, once it is gone. */
  gap?: Gap
}

/** Between `previous` and `next` something was taken out of the page. */
interface Gap {
  gone: Element
  around: Element
  previous: Element | null
  next: Element | null
  /** After a press of the mouse nobody looks for the keyboard. */
  isByKeyboard: boolean
}

/** What lies over a page for a while; closing, it gives the keyboard back with `returnKeyboard`. */
export const DIALOGS = '[role=dialog], [role=alertdialog]'
const LAYERS = `${DIALOGS}, [role=menu], [data-slot=select-content]`
/** Another page is no place to go on: it says itself where it begins. */
export const PAGE = '[data-slot=page]'
const CONTROLS = 'button, input, textarea, select, [href], [tabindex], [contenteditable=true]'
/** With what takes its place for a while, which goes by itself. */
export const COMPOSER = '[data-composer-core], [data-composer-override-layer]'
/** Such as take the keyboard themselves. */
const ROW = '[role=treeitem], [role=option], [role=row]'
const MOST_PLACES = 20
export const BUTTONS = 'button:not([role=combobox], [role=treeitem]), [role=button], [href]'
const TEXTS = 'textarea, [contenteditable=true]'
const FIELDS = `input, ${TEXTS}`
/** Until the rows have followed, also on a slow computer. */
const SCROLLING_MS = 300
/** The same for what has been asked for. */
const AWAITED_MS = 1000

/** Where the keyboard was, the newest last. */
let places: Place[] = []
/** Where it was when a layer took it, if anywhere. */
const openers = new WeakMap<Element, Place | undefined>()
let isByKeyboard = false
let isMenuPressed = false
/** The same press must not reach the next control, too, and a long one not all that come after it. */
let isKeyDown = false
let pressedAt = -Infinity
let pressed = ''
let awaitedUntil = -Infinity
let scrolled = { element: document.documentElement, at: -Infinity }

/** The screen reader of Linux stays silent about much of this. No other system loads what it is told. */
let orca: typeof Orca | undefined
if (isLinux) void import('./orca').then((loaded) => (orca = loaded))

const always = { capture: true }
document.addEventListener(
  'keydown',
  ({ timeStamp, key }) => {
    isByKeyboard = isKeyDown = true
    pressedAt = timeStamp
    pressed = key
  },
  always,
)
document.addEventListener(
  'keyup',
  () => {
    isKeyDown = false
    goOn()
  },
  always,
)
document.addEventListener(
  'pointerdown',
  ({ target }) => {
    isByKeyboard = isKeyDown = false
    isMenuPressed = (target as Element).closest('[role=menu]') !== null
  },
  always,
)
document.addEventListener(
  'scroll',
  ({ target, timeStamp }) => {
    if (target instanceof HTMLElement) scrolled = { element: target, at: timeStamp }
  },
  always,
)
document.addEventListener('focusin', () => {
  awaitedUntil = -Infinity
  // A list may have handed the focus on to a row, of which one hears first.
  const control = document.activeElement as HTMLElement
  const last = places.at(-1)
  if (last?.control === control) return
  const layer = control.closest(LAYERS)
  // What led here may go only right after it, and the keyboard go on at once.
  queueMicrotask(() => orca?.hear(places.at(-1), isByKeyboard))
  if (layer && !openers.has(layer)) openers.set(layer, findOpener(layer, last))
  places = [...places.filter((place) => place.control.isConnected).slice(-MOST_PLACES), { control, layer }]
})
new MutationObserver((changes) => {
  const last = places.at(-1)
  for (let place = last; place; place = openerOf(place)) {
    if (!place.gap && !place.control.isConnected) place.gap = findGap(place.control, changes)
  }
  if (!isKeyDown) goOn()
}).observe(document, { childList: true, subtree: true })

/** On the panel of a layer that gives the keyboard back while it fades: Orca is silent about where it is once that is gone. */
export const LEAVES_EARLY = { 'data-leaves-early': '' }
new MutationObserver((changes) => {
  for (const { target, attributeName } of isByKeyboard ? changes : []) {
    const element = target as HTMLElement
    if (attributeName === 'aria-current') orca?.sayOpened(element)
    else if (element.matches('[data-leaves-early][data-state=closed]')) leaveLayer(element)
  }
}).observe(document, { attributeFilter: ['aria-current', 'data-state'], subtree: true })

/**
 * A button that the mouse presses for its menu doesn't get the keyboard, another one takes it from a text. Who was writing
 * writes on, others go on there.
 */
function findOpener(layer: Element, last: Place | undefined): Place | undefined {
  if (last?.control.matches(FIELDS)) return last
  const before = places.at(-2)
  if (!isByKeyboard && last?.layer === null && before && isTextLeft(before.control, last.control))
    return before
  const button = document.getElementById(layer.getAttribute('aria-labelledby') ?? '')
  if (!button?.matches(CONTROLS) || layer.contains(button)) return last
  return { control: button, layer: button.closest(LAYERS) }
}

/** Who has pressed something in the list beside a note may go on in that list. */
const isTextLeft = (text: HTMLElement, control: HTMLElement): boolean =>
  text.matches(TEXTS) &&
  text.checkVisibility() &&
  (control.matches(`${BUTTONS}, button[role=combobox]`) || text.closest(COMPOSER) !== null)

/** Whether one is just going on by Tab. Screen readers that lead through a text move the focus, too. */
export const isTabPressed = (): boolean => isKeyDown && pressed === 'Tab'

/** For a control that goes and comes back at another place, where it takes the keyboard itself. */
export const awaitKeyboard = (): void => void (awaitedUntil = performance.now() + AWAITED_MS)

function goOn(): void {
  if (performance.now() < awaitedUntil) return
  const last = places.at(-1)
  if (!last?.gap?.isByKeyboard || document.activeElement !== document.body || isLayerGone(last)) return
  // One try: what comes into the page later is something else.
  places.pop()
  if (goOnBeside(last, last.gap)) orca?.sayButton()
}

/** For the `onCloseAutoFocus` of a layer. Who has gone on elsewhere meanwhile stays there. */
export function returnKeyboard(event: Event): void {
  if (!event.defaultPrevented && leaveLayer(event.target as Element)) event.preventDefault()
}

/** Whether the keyboard is elsewhere now. */
export function leaveLayer(layer: Element): boolean {
  const { activeElement } = document
  if (activeElement !== document.body && !layer.contains(activeElement)) return true
  // A menu that was left by a press beside it gives nothing back.
  const isLeft = !isByKeyboard && !isMenuPressed && layer.matches('[role=menu]')
  return !isLeft && goBack(openers.get(layer))
}

/** For a field to which the keyboard comes back from a control that goes in the same moment: Orca misses it. */
export const sayAgain = (field: HTMLElement): void => void orca?.sayAgain(field)

/** For what covers a part of the page: the answer gives the keyboard back to where it is now. */
export function keepKeyboardPlace(): () => void {
  const place = places.at(-1)
  return () => void goBack(place)
}

function goBack(place: Place | undefined): boolean {
  if (!place) return false
  const { control, gap } = place
  // Some buttons are there only while the keyboard is in their row.
  if (control.isConnected && withAncestors(control).some((around) => controlsOf(around).some(takesFocus))) {
    takesFocus(control)
    return true
  }
  if (!gap || isLayerGone(place) || !goOnBeside(place, gap)) return goBack(openerOf(place))
  orca?.sayButton()
  return true
}

const openerOf = ({ layer }: Place): Place | undefined => (layer ? openers.get(layer) : undefined)

/** Not only something in it. */
const isLayerGone = ({ layer }: Place): boolean => layer !== null && !layer.isConnected

function goOnBeside({ control, layer }: Place, { gone, around, previous, next, isByKeyboard }: Gap): boolean {
  if (around.matches(PAGE) || gone.matches(PAGE) || gone.querySelector(PAGE)) return false
  // A row whose name was written in it goes before its buttons.
  const isNamed = isByKeyboard && control === gone && control.matches('input') && around.matches(ROW)
  if (isNamed && takesFocus(around as HTMLElement)) {
    // Screen readers are silent about it. It gets its new name only now.
    say(() => around.ariaLabel ?? (around as HTMLElement).innerText)
    return true
  }
  const index = controlsOf(gone).indexOf(control)
  const isRow = (element: Element | null): element is Element => {
    const same = element && controlsOf(element)[index]
    return same?.tagName === control.tagName && same.role === control.role
  }
  const rows = isByKeyboard ? [...findNew(around, previous, next), ...[next, previous].filter(isRow)] : []
  for (const row of rows) {
    const controls = controlsOf(row)
    if (!controls.some(takesFocus)) continue
    if (isRow(row)) controls[index]!.focus()
    return true
  }
  const page = layer ?? around.closest(PAGE)
  const near = withAncestors(around).filter(
    (element) => !page || (page !== element && page.contains(element)),
  )
  const before = places.filter((place) => place.layer === layer).map((place) => place.control)
  return (
    [...near.filter((element) => element.matches('[tabindex]')), ...before.toReversed()].some(takesFocus) ||
    near.some((element) => controlsOf(element).some(takesFocus))
  )
}

/** What has taken the place of what is gone, as a name does that of its field. */
function findNew(around: Element, previous: Element | null, next: Element | null): Element[] {
  const children = [...around.children]
  return children.slice(
    previous ? children.indexOf(previous) + 1 : 0,
    next ? children.indexOf(next) : undefined,
  )
}

function findGap(control: Element, changes: readonly MutationRecord[]): Gap | undefined {
  const removals = new Map(
    changes.flatMap((change) => [...change.removedNodes].map((node) => [node, change])),
  )
  let gone = control.getRootNode()
  let removal = removals.get(gone)
  while (removal && !removal.target.isConnected) {
    gone = removal.target.getRootNode()
    removal = removals.get(gone)
  }
  if (!removal) return undefined
  const around = removal.target as Element
  // A long list draws only what is in sight, and its reader has led it elsewhere. What a key has done since is no such thing.
  const isScrolling = scrolled.at > pressedAt && performance.now() - scrolled.at < SCROLLING_MS
  // Nor is a button that goes beside others while a text above it grows.
  const isList = around.clientHeight > scrolled.element.clientHeight
  if (isScrolling && isList && scrolled.element.contains(around)) return undefined
  /** The first that is still there. */
  const findBeside = (side: 'previousSibling' | 'nextSibling'): Element | null => {
    let node = removal[side]
    while (node && !(node instanceof Element && node.parentNode === around)) {
      node = (node.parentNode === around ? node : removals.get(node))?.[side] ?? null
    }
    return node
  }
  return {
    gone: gone as Element,
    around,
    previous: findBeside('previousSibling'),
    next: findBeside('nextSibling'),
    isByKeyboard,
  }
}

const controlsOf = (element: Element) =>
  [element, ...element.querySelectorAll(CONTROLS)].filter((each) => each instanceof HTMLElement)

const withAncestors = (element: Element | null): HTMLElement[] =>
  element ? [element as HTMLElement, ...withAncestors(element.parentElement)] : []

/** Itself, or by handing it on to a row. */
function takesFocus(element: HTMLElement): boolean {
  // Who has read on in a long text stays there.
  element.focus({ preventScroll: element.matches(TEXTS) || element.clientHeight > innerHeight / 2 })
  return document.activeElement !== document.body && element.contains(document.activeElement)
}

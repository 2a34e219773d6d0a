import type * as Orca from './orca'
import { isLinux } from './platform'
import { say } from './say'

/**
 * Restores the focus when the focused element disappears: a row is deleted, a field closes once its name is written, a
 * menu has done its work. The focus then goes to the same control of the next or previous row, else to something near,
 * else to where it was before. Components needn't do anything for it; one that sets the focus itself takes precedence.
 */

export interface Place {
  control: HTMLElement
  layer: Element | null
  /** Former position of the control, once it has been removed. */
  gap?: Gap
}

/** Position of a removed element, between its former siblings `previous` and `next`. */
interface Gap {
  gone: Element
  around: Element
  previous: Element | null
  next: Element | null
  /** Whether the keyboard was used last. After a click nobody expects the focus to be restored. */
  isByKeyboard: boolean
}

/**
 * Selectors of the layers that open over a page: dialogs, menus and lists. They return the focus with `returnKeyboard`
 * when they close.
 */
export const DIALOGS = '[role=dialog], [role=alertdialog]'
const LAYERS = `${DIALOGS}, [role=menu], [data-slot=select-content]`
/** The root of a page. The focus isn't restored into another page, which sets its first focus itself. */
export const PAGE = '[data-slot=page]'
const CONTROLS = 'button, input, textarea, select, [href], [tabindex], [contenteditable=true]'
/** The message composer, and the layer that replaces it for a while, as for an agent's question. */
export const COMPOSER = '[data-composer-core], [data-composer-override-layer]'
/** Rows that can have the focus themselves. */
const ROW = '[role=treeitem], [role=option], [role=row]'
const MOST_PLACES = 20
export const BUTTONS = 'button:not([role=combobox], [role=treeitem]), [role=button], [href]'
const TEXTS = 'textarea, [contenteditable=true]'
const FIELDS = `input, ${TEXTS}`
/** Time that a list needs to render other rows after scrolling, also on a slow computer. */
const SCROLLING_MS = 300
/** Time for a control to focus itself after `awaitKeyboard`. */
const AWAITED_MS = 1000

/** The elements that had the focus, the newest last. */
let places: Place[] = []
/** Where the focus was before a layer took it, keyed by the layer. */
const openers = new WeakMap<Element, Place | undefined>()
let isByKeyboard = false
let isMenuPressed = false
/** While a key is down the focus isn't restored: the next control would get the same press, or all that follow. */
let isKeyDown = false
let pressedAt = -Infinity
let pressed = ''
let awaitedUntil = -Infinity
let scrolled = { element: document.documentElement, at: -Infinity }

/** Announcements for Orca, Linux's screen reader, which misses many of these focus changes. Loaded on Linux only. */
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
  // Not the event's target: a list may have passed the focus on to a row, whose event comes first.
  const control = document.activeElement as HTMLElement
  const last = places.at(-1)
  if (last?.control === control) return
  const layer = control.closest(LAYERS)
  // Deferred, because the previous control may be removed right after this, and the focus move on at once.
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

/** Marks the panel of a layer that returns the focus while it fades out. Orca announces no focus that comes later. */
export const LEAVES_EARLY = { 'data-leaves-early': '' }
new MutationObserver((changes) => {
  for (const { target, attributeName } of isByKeyboard ? changes : []) {
    const element = target as HTMLElement
    if (attributeName === 'aria-current') orca?.sayOpened(element)
    else if (element.matches('[data-leaves-early][data-state=closed]')) leaveLayer(element)
  }
}).observe(document, { attributeFilter: ['aria-current', 'data-state'], subtree: true })

/**
 * Finds what gets the focus back when a layer closes: the text that was being edited, else the button that opened the
 * layer. That isn't always what had the focus last, since a click focuses some buttons and not others.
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

/**
 * Whether a click on a button has interrupted the editing of a text, so that the focus belongs back in it. After a
 * click elsewhere, as in the list beside a note, it belongs there.
 */
const isTextLeft = (text: HTMLElement, control: HTMLElement): boolean =>
  text.matches(TEXTS) &&
  text.checkVisibility() &&
  (control.matches(`${BUTTONS}, button[role=combobox]`) || text.closest(COMPOSER) !== null)

/** Whether the Tab key is moving the focus. Screen readers that read through a text move it, too. */
export const isTabPressed = (): boolean => isKeyDown && pressed === 'Tab'

/**
 * Keeps the focus from being restored for a moment: for a control that is removed and appears elsewhere, where it
 * focuses itself.
 */
export const awaitKeyboard = (): void => void (awaitedUntil = performance.now() + AWAITED_MS)

function goOn(): void {
  if (performance.now() < awaitedUntil) return
  const last = places.at(-1)
  if (!last?.gap?.isByKeyboard || document.activeElement !== document.body || isLayerGone(last)) return
  // Only one attempt, because elements that are added later have nothing to do with the removed one.
  places.pop()
  if (goOnBeside(last, last.gap)) orca?.sayButton()
}

/** Handler for the `onCloseAutoFocus` of a layer. Returns the focus, unless it has moved elsewhere meanwhile. */
export function returnKeyboard(event: Event): void {
  if (!event.defaultPrevented && leaveLayer(event.target as Element)) event.preventDefault()
}

/** Returns the focus from a layer to where it was before. True if it is outside of the layer now. */
export function leaveLayer(layer: Element): boolean {
  const { activeElement } = document
  if (activeElement !== document.body && !layer.contains(activeElement)) return true
  // A menu that was closed by a click outside doesn't return the focus.
  const isLeft = !isByKeyboard && !isMenuPressed && layer.matches('[role=menu]')
  return !isLeft && goBack(openers.get(layer))
}

/** Makes Orca announce a field that gets the focus just when the control that had it is removed, which it misses. */
export const sayAgain = (field: HTMLElement): void => void orca?.sayAgain(field)

/** For overlays over a part of the page: remembers where the focus is. The returned function restores it. */
export function keepKeyboardPlace(): () => void {
  const place = places.at(-1)
  return () => void goBack(place)
}

function goBack(place: Place | undefined): boolean {
  if (!place) return false
  const { control, gap } = place
  // Some buttons show only while the focus is in their row, so something in the row is focused first.
  if (control.isConnected && withAncestors(control).some((around) => controlsOf(around).some(takesFocus))) {
    takesFocus(control)
    return true
  }
  if (!gap || isLayerGone(place) || !goOnBeside(place, gap)) return goBack(openerOf(place))
  orca?.sayButton()
  return true
}

const openerOf = ({ layer }: Place): Place | undefined => (layer ? openers.get(layer) : undefined)

/** Whether the whole layer was removed, and not only something in it. */
const isLayerGone = ({ layer }: Place): boolean => layer !== null && !layer.isConnected

function goOnBeside({ control, layer }: Place, { gone, around, previous, next, isByKeyboard }: Gap): boolean {
  if (around.matches(PAGE) || gone.matches(PAGE) || gone.querySelector(PAGE)) return false
  // After a row was renamed in place, the row itself is focused and not one of its buttons.
  const isNamed = isByKeyboard && control === gone && control.matches('input') && around.matches(ROW)
  if (isNamed && takesFocus(around as HTMLElement)) {
    // Screen readers miss this focus change. The name is read later, because the row gets its new one only now.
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

/** Finds the elements that replaced a removed one, as a name replaces its text field. */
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
  // A virtual list removes rows that the user has scrolled out of view; the focus isn't restored for them. What is
  // removed after a key press doesn't count as such.
  const isScrolling = scrolled.at > pressedAt && performance.now() - scrolled.at < SCROLLING_MS
  // Nor does a button that is removed from a toolbar while a text above it grows: a list is higher than its scroll
  // container.
  const isList = around.clientHeight > scrolled.element.clientHeight
  if (isScrolling && isList && scrolled.element.contains(around)) return undefined
  /** Finds the nearest sibling on a side that is still there. */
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

/** Focuses an element. True if the focus is in it then: a list passes it on to a row. */
function takesFocus(element: HTMLElement): boolean {
  // Long texts don't scroll, so that the reader's position is kept.
  element.focus({ preventScroll: element.matches(TEXTS) || element.clientHeight > innerHeight / 2 })
  return document.activeElement !== document.body && element.contains(document.activeElement)
}

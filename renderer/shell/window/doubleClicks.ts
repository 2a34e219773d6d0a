/** What somebody saw when they began to click. */
interface Press {
  event: PointerEvent
  button: string
  /** How many menus and dialogs were open. */
  popups: number
}

/**
 * Many people double-click on everything. The second click then belongs to what the first one has pressed: it must not
 * close what has just been opened, nor press what has come under the pointer meanwhile. Whoever presses "Next" several
 * times, or closes one tab after the other, finds each time what looked the same. A button that makes something and stays
 * as it is has `data-once`; items of menus need none.
 */
export function leaveDoubleClicksToFirst(): void {
  let first: Press | undefined
  /** What follows a press says whether it was the second of a double click. */
  let held: PointerEvent | undefined
  let isSecond = false
  let isOnFirstButton = false
  /** When another window has left this one the keyboard, perhaps because it was closed by the first click. */
  let focusedAt = -Infinity
  let pressedAt = -Infinity
  let isStray = false

  const listen = <Type extends keyof WindowEventMap>(
    type: Type,
    hear: (event: WindowEventMap[Type]) => void,
  ) => window.addEventListener(type, hear, { capture: true })

  listen('pointerdown', (event) => {
    // One that was held comes by again.
    if (!event.isTrusted) return
    isSecond = false
    held = undefined
    isStray = isBetween(event.timeStamp - focusedAt, CLICK_ON_WINDOW_MS, DOUBLE_CLICK_MS)
    focusedAt = -Infinity
    pressedAt = event.timeStamp
    if (isStray) return event.stopImmediatePropagation()
    const now = event.button === 0 && event.pointerType === 'mouse' ? look(event) : undefined
    if (first && hasActed(first, now) && mayBelongTo(first.event, event)) {
      held = event
      isOnFirstButton = !isElsewhere(first.event, event)
      event.stopImmediatePropagation()
      // A third click is meant.
      first = undefined
    } else first = now
  })
  listen('mousedown', (event) => {
    if (isStray) return swallow(event)
    if (!held) {
      // The first click may have led the keyboard to a field elsewhere, and people type on.
      const { activeElement } = document
      const isLedAway = activeElement?.matches(FIELDS) && !activeElement.contains(event.target as Node)
      if (first && event.detail > 1 && isLedAway) event.preventDefault()
      return
    }
    isSecond = event.detail > 1
    if (isSecond) {
      // Some buttons are texts, of which a double click selects a word.
      if (isOnFirstButton && isTextOfButton(event.target as Element)) event.stopImmediatePropagation()
      else swallow(event)
      return
    }
    first = look(held)
    // As the browser does it: a press that was answered already is no longer told.
    if (!held.target!.dispatchEvent(new PointerEvent(held.type, held))) swallow(event)
  })
  listen('focus', (event) => {
    // A press brings it along, too: from a frame of this page, or from a window behind.
    const isByPress = event.timeStamp - pressedAt < DOUBLE_CLICK_MS
    if (event.target === window && !isByPress) focusedAt = event.timeStamp
  })
  listen('pointermove', ({ movementX, movementY }) => {
    // Who comes from elsewhere means what is pressed here.
    if (movementX || movementY) focusedAt = -Infinity
  })
  listen('pointerup', (event) => (isSecond || isStray) && swallow(event))
  for (const type of ['mouseup', 'click', 'dblclick'] as const)
    // The keyboard and the program itself click, too, and count nothing.
    listen(type, (event) => event.detail > (isStray ? 0 : 1) && (isSecond || isStray) && swallow(event))
}

function swallow(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Nothing where no button is. */
function look(event: PointerEvent): Press | undefined {
  const button = describeButton(event.target)
  return button ? { event, button, popups: document.querySelectorAll(POPUPS).length } : undefined
}

const hasActed = (first: Press, now: Press | undefined): boolean =>
  first.button !== now?.button || first.popups < now.popups

/** A click on a window that lies behind gives it the keyboard, too, and presses at the same moment. */
const CLICK_ON_WINDOW_MS = 40
const DOUBLE_CLICK_MS = 400

const isBetween = (value: number, from: number, to: number): boolean => value > from && value < to

/** More time and room than any system gives a double click: which ones are, the browser knows. */
const mayBelongTo = (first: PointerEvent, { timeStamp, clientX, clientY }: PointerEvent): boolean =>
  timeStamp - first.timeStamp < 5000 && Math.hypot(clientX - first.clientX, clientY - first.clientY) < 20

const BUTTONS =
  'button, a, summary, [role=button], [role=link], [role^=menuitem], [role=option], [role=tab], [role=treeitem]'

/** Whether something else now lies over the button that was pressed first. */
const isElsewhere = (first: PointerEvent, second: PointerEvent): boolean => {
  const button = (first.target as Element).closest(BUTTONS)
  return button?.isConnected === true && !button.contains(second.target as Element)
}

const isTextOfButton = (target: Element): boolean =>
  target.closest(BUTTONS) !== null && getComputedStyle(target).userSelect === 'text'

const POPUPS = '[role=dialog], [role=alertdialog], [role=menu], [role=listbox]'

const FIELDS = 'input, textarea, [contenteditable=true]'

let lastLook = 0

/** The button there, with all that a click may change about it, apart from whether it alone is chosen. */
function describeButton(target: EventTarget | null): string | undefined {
  const button = target instanceof Element ? (target.closest(BUTTONS) ?? findLabelled(target)) : null
  // Never twice the same: a menu still shows its items for a moment after one was chosen.
  if (button?.matches('[data-once], [role^=menuitem]')) return `${(lastLook += 1)}`
  if (!button) return undefined
  const isOpen = button.matches('summary') ? button.matches('[open] > *') : button.ariaExpanded
  const isOneOfSeveral = button.matches('[aria-multiselectable=true] [role=option]')
  const isOn = button.ariaPressed ?? button.ariaChecked ?? (isOneOfSeveral && button.ariaSelected)
  const name = button.ariaLabel ?? button.textContent
  return [button.tagName, button.role, isOpen, isOn, name].join('\n')
}

/** The box or switch that a click on its name ticks. */
const findLabelled = (target: Element): HTMLElement | null => {
  const control = target.closest('label')?.control
  return control?.matches(BUTTONS) ? control : null
}

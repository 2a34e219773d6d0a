/** Sides that differ by a pixel come from rounding, not from more to see. */
const TOLERANCE = 1

const styleOf = (element: Element) => element.ownerDocument.defaultView?.getComputedStyle(element)

/** `isRoot` is for the element that scrolls a whole document: it does so whatever its style says. */
export function isVerticalScrollContainer(
  element: Element | null | undefined,
  isRoot = false,
): element is Element {
  if (!element || element.scrollHeight <= element.clientHeight + TOLERANCE) return false
  return isRoot || /^(?:auto|scroll|overlay)$/.test(styleOf(element)?.overflowY ?? '')
}

/** Whether a turn of the wheel belongs to this element. `delta` is negative upwards. */
export function canConsumeVerticalWheel(
  element: Element | null | undefined,
  delta: number,
  isRoot = false,
): boolean {
  if (!isVerticalScrollContainer(element, isRoot)) return false
  const style = styleOf(element)
  if (!style) return false
  // It keeps every turn to itself, also at its ends.
  if (/^(?:contain|none)$/.test(style.overscrollBehaviorY)) return true
  if (delta < 0) return element.scrollTop > 0
  return delta > 0 && element.scrollTop + element.clientHeight < element.scrollHeight - TOLERANCE
}

function ancestorsUpTo(element: Element | null, boundary?: Element | null): Element[] {
  const ancestors: Element[] = []
  for (let current = element; current; current = current === boundary ? null : current.parentElement)
    ancestors.push(current)
  return ancestors
}

/** The innermost element from here up to the boundary that takes this turn of the wheel. */
export const findVerticalWheelConsumer = (
  element: Element | null,
  delta: number,
  boundary?: Element | null,
) => ancestorsUpTo(element, boundary).find((candidate) => canConsumeVerticalWheel(candidate, delta))

export const nearestVerticalScrollContainer = (element: Element | null) =>
  ancestorsUpTo(element).find((candidate) => isVerticalScrollContainer(candidate))

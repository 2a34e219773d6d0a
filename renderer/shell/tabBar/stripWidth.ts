const GAP = 4
const NARROWEST = 56
const WIDEST = 160
/** As long as the tabs take to their new widths. */
export const THAW_MS = 280

/**
 * The width that each tab takes when the pointer has left the strip after closing some; undefined when that can't be
 * told, as in a strip that is scrolled.
 */
export function computeThawedTabWidth(strip: HTMLElement, tabs: readonly Element[]): number | undefined {
  const [first] = tabs
  if (!first || strip.scrollLeft > 0) return undefined
  const launchpad = strip.querySelector('[data-launchpad-button]')
  const end =
    strip.getBoundingClientRect().right -
    GAP -
    (launchpad ? launchpad.getBoundingClientRect().width + GAP + 2 : 0)
  const available = end - first.getBoundingClientRect().left - (tabs.length - 1) * GAP
  if (available <= 0) return undefined
  return Math.min(WIDEST, Math.max(NARROWEST, available / tabs.length))
}

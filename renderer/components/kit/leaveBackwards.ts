import type { KeyboardEvent } from 'react'

/** For a list that hands the focus on to a row: Shift+Tab from the row must leave the list, not come back to it. */
export function leaveBackwards(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab' || !event.shiftKey) return
  const list = event.currentTarget
  list.tabIndex = -1
  setTimeout(() => (list.tabIndex = 0))
}

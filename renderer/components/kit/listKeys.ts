import type { KeyboardEvent } from 'react'

/** Key handler for a list that passes the focus on to a row: lets Shift+Tab leave the list and not focus it again. */
export function leaveBackwards(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab' || !event.shiftKey) return
  const list = event.currentTarget
  list.tabIndex = -1
  setTimeout(() => (list.tabIndex = 0))
}

/** Key handler for a group of options with a roving `tabIndex`: the arrow keys focus and select the next option. */
export function chooseByArrows(event: KeyboardEvent<HTMLElement>, options: string): void {
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
  const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key]
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(`${options}:enabled`)]
  const index = items.indexOf(event.target as HTMLElement)
  if (!step || index < 0) return
  event.preventDefault()
  const next = items.at((index + step) % items.length)!
  next.focus()
  next.click()
}

/** Key handler for a list with a roving `tabIndex`: the arrow keys focus the next row, and Tab leaves the list. */
export function walkByArrows(
  event: KeyboardEvent<HTMLElement>,
  rows: string,
  [back, on] = ['ArrowUp', 'ArrowDown'],
): void {
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(rows)]
  const index = items.indexOf(event.target as HTMLElement)
  if (index < 0) return
  const next = {
    [back]: items[index - 1],
    [on]: items[index + 1],
    Home: items[0],
    End: items.at(-1),
  }[event.key]
  if (!next) return
  event.preventDefault()
  next.focus()
}

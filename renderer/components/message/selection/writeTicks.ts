/** The boxes of tasks are drawn by the page: other programs get them as signs, which notes leave out again. */
export function writeTicks(copy: ParentNode): void {
  for (const item of copy.querySelectorAll<HTMLElement>('li[data-type=taskItem]')) {
    const tick = document.createElement('span')
    tick.dataset.tick = ''
    tick.textContent = signOf(item.dataset.checked === 'true')
    item.querySelector(':scope > label')?.remove()
    ;(item.querySelector(':scope > p, :scope > div > p') ?? item).prepend(tick)
  }
}

export const signOf = (isDone: boolean): string => (isDone ? '☑ ' : '☐ ')

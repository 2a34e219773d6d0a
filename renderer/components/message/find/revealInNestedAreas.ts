const canScrollAxis = (element: Element, axis: 'x' | 'y'): boolean => {
  const { overflowX, overflowY } = getComputedStyle(element)
  const overflow = axis === 'x' ? overflowX : overflowY
  const { scrollWidth, scrollHeight, clientWidth, clientHeight } = element
  return (
    overflow !== 'visible' &&
    overflow !== 'unset' &&
    (axis === 'x' ? scrollWidth > clientWidth + 1 : scrollHeight > clientHeight + 1)
  )
}

/** Scrolls every area between a match and the list, such as a table that is too wide. */
export function revealInNestedAreas(range: Range, scroller: Element): void {
  let element = range.startContainer.parentElement
  for (; element && element !== scroller; element = element.parentElement)
    revealRangeInElement(range, element)
}

function revealRangeInElement(range: Range, element: Element): void {
  const match = range.getBoundingClientRect()
  const view = element.getBoundingClientRect()
  if (canScrollAxis(element, 'x') && (match.left < view.left || match.right > view.right))
    element.scrollLeft += (match.left + match.right - view.left - view.right) / 2
  if (canScrollAxis(element, 'y') && (match.top < view.top || match.bottom > view.bottom))
    element.scrollTop += (match.top + match.bottom - view.top - view.bottom) / 2
}

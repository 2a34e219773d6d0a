/** Brings an element to the middle of what scrolls it, or to its top when it is higher than that. */
export function scrollElementIntoView(
  element: Element,
  container?: Element | null,
  behavior: ScrollBehavior = 'smooth',
): void {
  const overflows =
    container &&
    (container.scrollHeight > container.clientHeight || container.scrollWidth > container.clientWidth)
  if (!overflows) return element.scrollIntoView({ block: 'center', inline: 'nearest', behavior })
  const { top, height } = element.getBoundingClientRect()
  const offset = top - container.getBoundingClientRect().top + container.scrollTop
  const room = Math.max(0, container.clientHeight - height)
  container.scrollTo({ top: Math.max(0, offset - room / 2), behavior })
}

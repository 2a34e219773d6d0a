/** So many heights of the text are scrolled through. */
const SEEN_SCREENS = 2

/** Brings a block to the top. Of a long way only the end is shown: the rest would fly by before it is drawn. */
export function scrollToBlock(block: HTMLElement, container: HTMLElement): void {
  const way = block.getBoundingClientRect().top - container.getBoundingClientRect().top
  const seen = Math.sign(way) * SEEN_SCREENS * container.clientHeight
  if (Math.abs(way) > Math.abs(seen)) container.scrollBy({ top: way - seen, behavior: 'instant' })
  block.scrollIntoView({ behavior: 'smooth', block: 'start', inline: 'nearest' })
}

/** Where the reader was: at a group of messages, so many pixels of which lay above the edge. */
interface Place {
  key: string
  offset: number
}

/** By topic, while the window lives. Who was at the end has none, and comes back to the end. */
const places = new Map<string, Place>()

/** The key of the group at which the reader was. */
export const findReadingPlace = (topicId: string): string | undefined => places.get(topicId)?.key

export function keepReadingPlace(topicId: string, scroller: HTMLElement, isAtEnd: boolean): void {
  places.delete(topicId)
  if (isAtEnd) return
  const edge = scroller.getBoundingClientRect().top
  for (const group of scroller.querySelectorAll<HTMLElement>('[data-message-key]')) {
    const { top, bottom } = group.getBoundingClientRect()
    if (bottom <= edge) continue
    places.set(topicId, { key: group.dataset['messageKey']!, offset: edge - top })
    return
  }
}

/** Answers whether the reader is there again; the messages may be gone. */
export function returnToReadingPlace(topicId: string, scroller: HTMLElement): boolean {
  const place = places.get(topicId)
  const group = place && scroller.querySelector<HTMLElement>(`[data-message-key="${place.key}"]`)
  if (!group) return false
  // Until it is seen, its height is a guess.
  group.style.contentVisibility = 'visible'
  group.scrollIntoView()
  scroller.scrollTop += place.offset
  return true
}

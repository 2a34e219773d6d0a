import type { ReadingPlace } from './ListViewport'

/** By conversation, while the window lives. Who was at the end has none, and comes back to the end. */
const places = new Map<string, ReadingPlace>()

export const findReadingPlace = (conversationId: string): ReadingPlace | undefined =>
  places.get(conversationId)

export function keepReadingPlace(conversationId: string, place: ReadingPlace | undefined): void {
  if (place) places.set(conversationId, place)
  else places.delete(conversationId)
}

import { cacheService } from './cache/CacheService'

/** Where people were in conversations and notes, to go on there, also in another window. */

type PlaceId = `${'conversation' | 'note'}.${string}`

/** None: they come to where everybody begins. */
export function keepPlace(id: PlaceId, place: object | undefined): void {
  if (place) cacheService.setShared(`ui.last_place.${id}`, place)
  else cacheService.deleteShared(`ui.last_place.${id}`)
}

export const findPlace = <Place>(id: PlaceId): Place | undefined =>
  cacheService.getShared(`ui.last_place.${id}`) as Place | undefined

const shown = new Set<() => void>()

/** `keep` runs when the caller goes, and before its tab moves to another window, which may be quicker. */
export function keepPlaceAtTheEnd(keep: () => void): () => void {
  shown.add(keep)
  return () => {
    keep()
    shown.delete(keep)
  }
}

export const keepShownPlaces = (): void => shown.forEach((keep) => keep())

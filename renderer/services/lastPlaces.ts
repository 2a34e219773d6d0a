import { cacheService } from './cache/CacheService'

/**
 * Where people were in conversations and notes, to go on there, also in another window. After a restart conversations are
 * at their end, where the next question is asked, and notes where somebody was writing.
 */

type PlaceId = `${'conversation' | 'note'}.${string}`

/** So many notes keep their places over restarts. */
const MOST_NOTES = 100

/** None: they come to where everybody begins. */
export function keepPlace(id: PlaceId, place: object | undefined): void {
  if (place) cacheService.setShared(`ui.last_place.${id}`, place)
  else cacheService.deleteShared(`ui.last_place.${id}`)
  if (!place || !id.startsWith('note.')) return
  cacheService.setPersist('ui.notes.last_places', (known) => {
    const others = Object.entries(known).filter(([other]) => other !== id)
    return Object.fromEntries([...others, [id, place]].slice(-MOST_NOTES))
  })
}

export const findPlace = <Place>(id: PlaceId): Place | undefined =>
  (cacheService.getShared(`ui.last_place.${id}`) ?? cacheService.getPersist('ui.notes.last_places')[id]) as
    | Place
    | undefined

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

// What is on the screen when the program ends never goes by itself.
window.addEventListener('beforeunload', keepShownPlaces)

import { EditMap } from 'micromark-util-edit-map'
import type { Event } from 'micromark-util-types'

/**
 * Replaces the way in which the parser applies its edits, at the end of each list and quote and at each underlined
 * heading. The original copies all events each time, so that ten thousand edits take a minute; this one leaves those
 * before the first change in place.
 */
EditMap.prototype.consume = function (events: Event[]): undefined {
  const edits = this.map.toSorted(([a], [b]) => a - b)
  const [first] = edits
  if (!first) return
  const changed: Event[] = []
  let from = first[0]
  for (const [at, removed, added] of edits) {
    for (; from < at; from++) changed.push(events[from]!)
    for (const event of added) changed.push(event)
    from = Math.max(from, at + removed)
  }
  for (; from < events.length; from++) changed.push(events[from]!)
  events.length = first[0]
  for (const event of changed) events.push(event)
  this.map.length = 0
  this.index.clear()
}

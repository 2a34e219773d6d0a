import { EditMap } from 'micromark-util-edit-map'
import type { Event } from 'micromark-util-types'

/**
 * How the parser changes what it has read, which it does at the end of each list and quote and at each underlined heading. Its
 * own way copies all of the text each time: ten thousand of them take a minute. What stands before the first change stays.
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

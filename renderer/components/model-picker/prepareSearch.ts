import { findMatches, getSearchMatchScore, type SearchField } from '@shared/data/model'

/**
 * The first search takes each name apart, and the first letter of any meets all of them. With thousands of models both
 * would come late, so they are done while nobody waits. Gives back what ends it.
 */
export function prepareSearch<Entry extends object>(
  entries: readonly Entry[],
  fieldsOf: (entry: Entry) => readonly SearchField[],
): () => void {
  const steps = prepare(entries, fieldsOf)
  const goOn = (deadline: IdleDeadline) => {
    while (deadline.timeRemaining() > 1) if (steps.next().done) return
    waiting = requestIdleCallback(goOn)
  }
  let waiting = requestIdleCallback(goOn)
  return () => cancelIdleCallback(waiting)
}

function* prepare<Entry extends object>(
  entries: readonly Entry[],
  fieldsOf: (entry: Entry) => readonly SearchField[],
) {
  for (const entry of entries) yield getSearchMatchScore('a', fieldsOf(entry))
  for (const letter of 'abcdefghijklmnopqrstuvwxyz0123456789') yield findMatches(entries, fieldsOf, letter)
}

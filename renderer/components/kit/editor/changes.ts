import { toLineFeeds } from '@shared/utils/toLineFeeds'

/** One edit; its positions are those of the text before any of the edits. */
interface CodeChange {
  from: number
  to: number
  insert: string
}

/** Beyond this many differing characters one large edit is quicker than many small ones. */
const MAX_DIFFERENCES = 1000

/**
 * The smallest edits that turn the editor's text into a new one. The editor keeps plain line feeds, so the
 * new text is compared in that form whatever its line ends are.
 */
export function prepareCodeChanges(oldText: string, newText: string): CodeChange[] {
  const text = toLineFeeds(newText)
  if (oldText === text) return []
  let start = 0
  while (start < oldText.length && start < text.length && oldText[start] === text[start]) start += 1
  let oldEnd = oldText.length
  let newEnd = text.length
  while (oldEnd > start && newEnd > start && oldText[oldEnd - 1] === text[newEnd - 1]) {
    oldEnd -= 1
    newEnd -= 1
  }
  const removed = oldText.slice(start, oldEnd)
  const inserted = text.slice(start, newEnd)
  const isOneEdit = !removed || !inserted
  const changes = isOneEdit ? null : compare(removed, inserted)
  if (!changes) return [{ from: start, to: oldEnd, insert: inserted }]
  return changes.map(({ from, to, insert }) => ({ from: from + start, to: to + start, insert }))
}

/**
 * Finds the shortest edit script between two texts (Myers' diff algorithm), where a step removes or inserts a
 * character. `reach[k]` is the furthest position in the old text on diagonal k (old position minus new position).
 */
function compare(a: string, b: string): CodeChange[] | null {
  const reach = new Int32Array(2 * MAX_DIFFERENCES + 3)
  const middle = MAX_DIFFERENCES + 1
  const history: Int32Array[] = []

  for (let steps = 0; steps <= MAX_DIFFERENCES; steps += 1) {
    history.push(reach.slice(middle - steps - 1, middle + steps + 2))
    for (let k = -steps; k <= steps; k += 2) {
      const isInsertion = k === -steps || (k !== steps && reach[middle + k - 1]! < reach[middle + k + 1]!)
      let x = isInsertion ? reach[middle + k + 1]! : reach[middle + k - 1]! + 1
      while (x < a.length && x - k < b.length && a[x] === b[x - k]) x += 1
      reach[middle + k] = x
      if (x >= a.length && x - k >= b.length) return trace(a, b, history)
    }
  }
  return null
}

/** Follows the edit script back from its end and joins adjacent steps. */
function trace(a: string, b: string, history: readonly Int32Array[]): CodeChange[] {
  const changes: CodeChange[] = []
  let x = a.length
  let y = b.length
  for (let steps = history.length - 1; steps > 0; steps -= 1) {
    const reach = history[steps]!
    const at = (k: number) => reach[k + steps + 1]!
    const k = x - y
    const isInsertion = k === -steps || (k !== steps && at(k - 1) < at(k + 1))
    const fromK = isInsertion ? k + 1 : k - 1
    x = at(fromK)
    y = x - fromK
    const step = isInsertion ? { from: x, to: x, insert: b[y]! } : { from: x, to: x + 1, insert: '' }
    const next = changes.at(-1)
    if (next && next.from === step.to) {
      next.from = step.from
      next.insert = step.insert + next.insert
    } else {
      changes.push(step)
    }
  }
  return changes.reverse()
}

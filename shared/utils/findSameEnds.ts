/** Lengths of the common prefix of two texts, and of their common suffix behind it. */
export function findSameEnds(before: string, after: string): [head: number, tail: number] {
  const most = Math.min(before.length, after.length)
  const head = findLast(most, (from, to) => before.slice(from, to) === after.slice(from, to))
  const tail = findLast(most - head, (from, to) => sliceEnd(before, from, to) === sliceEnd(after, from, to))
  return [head, tail]
}

const sliceEnd = (text: string, from: number, to: number) => text.slice(text.length - to, text.length - from)

/**
 * Binary search: the engine compares long texts at once, while a long note takes milliseconds character by character.
 */
function findLast(most: number, isSame: (from: number, to: number) => boolean): number {
  let same = 0
  while (same < most) {
    const middle = Math.ceil((same + most) / 2)
    if (isSame(same, middle)) same = middle
    else most = middle - 1
  }
  return same
}

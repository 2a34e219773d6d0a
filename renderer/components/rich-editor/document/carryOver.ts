import { findSameEnds } from '@shared/utils/findSameEnds'

/** So many equal letters in a row mean that two texts say the same again. */
const SURE = 6
const FAR = 200

/**
 * Makes the change that leads from `before` to `after` in a source that says the same as `before`, with its own marks and
 * line breaks. There is more than one guess; each has to be read again to know whether it is right.
 */
export function* carryOver(source: string, before: string, after: string): Generator<string> {
  const [head, tail] = findLines(before, after, findSameEnds(before, after))
  const removed = before.slice(head, before.length - tail)
  const part = after.slice(head, after.length - tail)
  const from = findPlace(source, before, head)
  const to = source.length - findPlace(reverse(source), reverse(before), tail)
  for (const added of new Set([markAlike(source, part), indentAlike(source, markAlike(source, part))])) {
    // The blank at the beginning of a cell stays where it is.
    for (const start of new Set([from, from + countBlanks(source, from)])) {
      if (!source.startsWith(removed, start)) continue
      yield source.slice(0, start) + added + source.slice(start + removed.length)
    }
    if (source.slice(0, to).endsWith(removed)) {
      yield source.slice(0, to - removed.length) + added + source.slice(to)
    }
    if (from < to) yield source.slice(0, from) + added + source.slice(to)
  }
}

/** A new or a missing line begins with the break before it, not somewhere in its blanks. */
function findLines(before: string, after: string, [head, tail]: [number, number]): [number, number] {
  const [longer, shorter] = before.length > after.length ? [before, after] : [after, before]
  const length = longer.length - shorter.length
  let start = head
  while (start > 0 && longer[start] !== '\n' && longer[start - 1] === longer[start - 1 + length]) start--
  const isLine = head + tail === shorter.length && longer[start] === '\n'
  return isLine ? [start, shorter.length - start] : [head, tail]
}

/** Lists with the marks of the first one: "*" and "1)" begin items as "-" and "1." do. */
export function markAlike(source: string, text: string): string {
  const bullet = /^\s*([*+])\s/.exec(source)?.[1] ?? '-'
  const end = /^\s*\d+([.)])\s/m.exec(source)?.[1] ?? '.'
  return text.replaceAll(
    /((?:^|\n)[ \t]*)(?:-|(\d+)\.)(?=\s|$)/g,
    (_, start: string, number?: string) => start + (number ? number + end : bullet),
  )
}

/** Lists within lists as far to the right as the first one. */
function indentAlike(source: string, text: string): string {
  const step = /^([ \t]+)(?:[-*+]|\d+[.)])\s/m.exec(source)?.[1]
  return step ? text.replaceAll(/(?<=\n *) {2}/g, step) : text
}

const reverse = (text: string): string => text.split('').reverse().join('')

/** Where `source` says what stands at `place` of `text`. */
function findPlace(source: string, text: string, place: number): number {
  if (!source.includes('|')) return walk(source, text, place)
  const [wide, narrow] = [squeeze(source), squeeze(text)]
  const squeezed = narrow.places.findIndex((at) => at >= place)
  const found = walk(wide.text, narrow.text, squeezed < 0 ? narrow.text.length : squeezed)
  // Beside the letter before it: a cell ends in blanks, too.
  return found > 0 ? wide.places[found - 1]! + 1 : 0
}

/** Columns of a table may be as wide as their longest cell, or have no blanks at their borders. */
function squeeze(text: string): { text: string; places: number[] } {
  const places: number[] = []
  for (let at = 0; at < text.length; at++) {
    const isFilling =
      text[at] === ' ' ? /[ |]/.test(text[at - 1] + text[at + 1]!) : text.startsWith('--', at - 1)
    if (!isFilling) places.push(at)
  }
  return { text: places.map((at) => text[at]).join(''), places }
}

/** "_so_" says the same as "*so*", and "+" as "-". */
const alike = (text: string): string => text.replaceAll(/[_+-]/g, '*')

function walk(written: string, before: string, place: number): number {
  const [source, text] = [alike(written), alike(before)]
  let [at, other] = [0, 0]
  while (other < place) {
    if (source[at] === text[other]) {
      at++
      other++
      continue
    }
    const [skip, otherSkip] = findNextEqual(source, at, text, other)
    if (other + otherSkip > place) break
    at += skip
    other += otherSkip
  }
  return at
}

/** Where a link leads may stand elsewhere in the source: "[text][place]". The same from behind. */
const PLACES = [
  [/^\[[^\]]*\]/, /^\([^)]*\)/],
  [/^\][^[]*\[/, /^\)[^(]*\(/],
] as const

/** Tabs or any number of blanks stand before an item. */
function countBlanks(text: string, from: number): number {
  let end = from
  while (text[end] === ' ' || text[end] === '\t') end++
  return end - from
}

function findNextEqual(a: string, atA: number, b: string, atB: number): [number, number] {
  for (const [name, address] of PLACES) {
    const skips = [name.exec(a.slice(atA)), address.exec(b.slice(atB))].map((found) => found?.[0].length)
    if (skips[0] && skips[1]) return [skips[0], skips[1]]
  }
  const [blanksA, blanksB] = [countBlanks(a, atA), countBlanks(b, atB)]
  if (blanksA + blanksB > 0 && a[atA + blanksA] === b[atB + blanksB]) return [blanksA, blanksB]
  for (let distance = 1; distance < FAR; distance++) {
    for (let skip = 0; skip <= distance; skip++) {
      const [inA, inB] = [atA + skip, atB + distance - skip]
      const length = Math.min(distance > 2 ? SURE : 2, a.length - inA, b.length - inB)
      if (length <= 0) continue
      if (a.slice(inA, inA + length) === b.slice(inB, inB + length)) return [skip, distance - skip]
    }
  }
  return [a.length - atA, b.length - atB]
}

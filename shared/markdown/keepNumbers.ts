import type { Nodes } from 'mdast'

import { MONTHS } from '../utils/splitSentences.ts'
import { blankOut, codeRanges, replaceRanges } from './ranges.ts'

const STEP = /(\d{1,9})([.)])(?=[ \t])/y
/** What ends a list also right below it. */
const OTHER_BLOCK = /(?:[-+*]|#{1,6}|\d{1,2}[a-z][.)])[ \t]/y
/** "1. April" below "1. Januar", as in German and Danish. */
const MONTH = new RegExp(` (?:${MONTHS})(?!\\p{L})`, 'iuy')

interface Step {
  number: number
  sign: string
  signAt: number
}

/**
 * By the letter a list counts on from its first number, whatever the others are: a countdown "10. … 9. …" would show 10 and 11,
 * and "3. Oktober" below "1. Mai" be the second. A list with another sign begins with its own number. What is already written
 * doesn't depend on what follows, or numbers would change while an answer comes.
 */
export function keepNumbers(text: string): string {
  const signs = findLists(blankOut(text, codeRanges(text))).flatMap((steps) => {
    const [first, second] = steps
    let { sign, number: shown } = first!
    // Some number all steps with 1, and leave the counting to the reader.
    const isCounted =
      shown < 2 &&
      second?.number === shown &&
      second.sign === sign &&
      !matchesAt(MONTH, text, second.signAt + 1)
    return steps.slice(1).flatMap((step, index) => {
      shown += 1
      const goesOn = step.sign === steps[index]!.sign && (isCounted || step.number === shown)
      if (!goesOn) {
        shown = step.number
        sign = sign === '.' ? ')' : '.'
      }
      return step.sign === sign ? [] : [{ at: step.signAt, sign }]
    })
  })
  const inOrder = signs.toSorted((a, b) => a.at - b.at)
  return replaceRanges(
    text,
    inOrder.map(({ at }) => [at, at + 1]),
    (_, index) => inOrder[index]!.sign,
  )
}

/** Whether a list goes on with the steps of the one above it, as in a countdown: no empty line belongs between them. */
export const goesOnWithSteps = (...lists: (Nodes | undefined)[]): boolean =>
  lists.every((node) => node?.type === 'list' && node.ordered && !node.spread)

function matchesAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at
  return pattern.exec(text)
}

/** Goes through the whole text with every piece of an answer, so it looks at no more of a line than it has to. */
function findLists(text: string): Step[][] {
  const lists: Step[][] = []
  /** By how far their numbers stand in. */
  const open = new Map<number, Step[]>()
  let isApart = false
  let isBelowText = false
  for (let line = 0, lineEnd; line < text.length; line = lineEnd + 1) {
    lineEnd = text.indexOf('\n', line)
    if (lineEnd < 0) lineEnd = text.length
    let start = line
    while (' \t\r>'.includes(text.charAt(start)) && start < lineEnd) start += 1
    if (start === lineEnd) {
      isApart = true
      isBelowText = false
      continue
    }
    const indent = start - line
    const [mark, number, sign] = matchesAt(STEP, text, start) ?? []
    const isOther = !mark && (isApart || matchesAt(OTHER_BLOCK, text, start))
    isApart = false
    // Years of a text: no list begins with them right below its first line.
    const isText = isBelowText && number && number.length > 2
    isBelowText = text.charAt(start) !== '#'
    for (const depth of open.keys()) if (depth > indent || (depth === indent && isOther)) open.delete(depth)
    if (!mark) continue
    const step = { number: Number(number), sign: sign!, signAt: start + mark.length - 1 }
    const list = open.get(indent)
    if (list) list.push(step)
    else if (!isText) {
      const begun = [step]
      open.set(indent, begun)
      lists.push(begun)
    }
  }
  return lists
}

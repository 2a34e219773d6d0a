import { MONTHS } from '../utils/splitSentences.ts'
import { blankOut, codeRanges, findRanges, type TextRange, replaceRanges } from './ranges.ts'

const LINE = /^.+$/gm
const STEP = /^[ \t>]*(\d{1,3})([.)])(?=[ \t])/
const MONTH = new RegExp(`^ (?:${MONTHS})(?!\\p{L})`, 'iu')
/** What ends a list also right below it. */
const OTHER_BLOCK = /^[ \t>]*(?:[-+*]|#{1,6})[ \t]/

interface Step {
  number: number
  /** Where its sign stands. */
  sign: TextRange
  line: number
  /** "1. April" below "1. Januar", as in German and Danish. */
  isDay: boolean
}

/**
 * By the letter a list counts on from its first number, whatever the others are: a countdown "10. … 9. …" would show 10 and 11,
 * and "3. Oktober" below "1. Mai" be the second. A list with another sign begins with its own number. What is already written
 * doesn't depend on what follows, or numbers would change while an answer comes.
 */
export function keepNumbers(text: string): string {
  const changes = findLists(blankOut(text, codeRanges(text))).flatMap((steps) => {
    let sign = text.slice(...steps[0]!.sign)
    let shown = steps[0]!.number
    return steps.slice(1).flatMap((step, index): [TextRange, string][] => {
      const last = steps[index]!
      // Some number all steps with 1, and leave the counting to the reader.
      const isCounted = step.number === 1 && last.number === 1 && !step.isDay
      const isSame = text.slice(...step.sign) === text.slice(...last.sign)
      shown += 1
      if (isSame && (isCounted || step.number === shown)) return [[step.sign, sign]]
      shown = step.number
      sign = sign === '.' ? ')' : '.'
      // An empty line is between them, also in a quote.
      const quote = /^[ \t>]*/.exec(text.slice(step.line, step.sign[0]))![0].trimEnd()
      return [
        [[step.line, step.line], `${quote}\n`],
        [step.sign, sign],
      ]
    })
  })
  const inOrder = changes.toSorted(([a], [b]) => a[0] - b[0])
  return replaceRanges(
    text,
    inOrder.map(([range]) => range),
    (_, index) => inOrder[index]![1],
  )
}

function findLists(text: string): Step[][] {
  const lists: Step[][] = []
  /** By how far their numbers stand in. */
  const open = new Map<number, Step[]>()
  let end = 0
  for (const [start, lineEnd] of findRanges(text, LINE)) {
    const line = text.slice(start, lineEnd)
    const indent = line.search(/[^ \t>]/)
    if (indent < 0) continue
    const isApart = /\n[ \t>]*\n/.test(text.slice(end, start))
    end = lineEnd
    const [mark, number, sign] = STEP.exec(line) ?? []
    const isOther = !mark && (isApart || OTHER_BLOCK.test(line))
    for (const depth of open.keys()) if (depth > indent || (depth === indent && isOther)) open.delete(depth)
    if (!mark) continue
    const at = start + mark.length
    const step = {
      number: Number(number),
      sign: [at - sign!.length, at] as const,
      line: start,
      isDay: MONTH.test(line.slice(mark.length)),
    }
    const list = open.get(indent)
    if (list) list.push(step)
    else {
      const begun = [step]
      open.set(indent, begun)
      lists.push(begun)
    }
  }
  return lists
}

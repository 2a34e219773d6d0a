import { MONTHS } from '../utils/splitSentences.ts'
import { blankOut, codeRanges, replaceRanges, type TextRange } from './ranges.ts'

const STEP = /(\d{1,3})([.)])(?=[ \t])/y
/** What ends a list also right below it. */
const OTHER_BLOCK = /(?:[-+*]|#{1,6})[ \t]/y
/** "1. April" below "1. Januar", as in German and Danish. */
const MONTH = new RegExp(` (?:${MONTHS})(?!\\p{L})`, 'iuy')

interface Step {
  number: number
  sign: string
  /** Where its line and its sign begin. */
  line: number
  end: number
}

/**
 * By the letter a list counts on from its first number, whatever the others are: a countdown "10. … 9. …" would show 10 and 11,
 * and "3. Oktober" below "1. Mai" be the second. A list with another sign begins with its own number. What is already written
 * doesn't depend on what follows, or numbers would change while an answer comes.
 */
export function keepNumbers(text: string): string {
  const changes = findLists(blankOut(text, codeRanges(text))).flatMap((steps) => {
    const [first, second] = steps
    let { sign, number: shown } = first!
    // Some number all steps with 1, and leave the counting to the reader.
    const isCounted =
      shown < 2 && second?.number === shown && second.sign === sign && !matchesAt(MONTH, text, second.end + 1)
    return steps.slice(1).flatMap((step, index): [TextRange, string][] => {
      const place = [step.end, step.end + 1] as const
      shown += 1
      if (step.sign === steps[index]!.sign && (isCounted || step.number === shown))
        return step.sign === sign ? [] : [[place, sign]]
      shown = step.number
      sign = sign === '.' ? ')' : '.'
      // An empty line is between them, also in a quote.
      const quote = /^[ \t>]*/.exec(text.slice(step.line, step.end))![0].trimEnd()
      return [
        [[step.line, step.line], `${quote}\n`],
        [place, sign],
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
  for (let line = 0, lineEnd; line < text.length; line = lineEnd + 1) {
    lineEnd = text.indexOf('\n', line)
    if (lineEnd < 0) lineEnd = text.length
    let start = line
    while (' \t\r>'.includes(text.charAt(start)) && start < lineEnd) start += 1
    if (start === lineEnd) {
      isApart = true
      continue
    }
    const indent = start - line
    const [mark, number, sign] = matchesAt(STEP, text, start) ?? []
    const isOther = !mark && (isApart || matchesAt(OTHER_BLOCK, text, start))
    isApart = false
    for (const depth of open.keys()) if (depth > indent || (depth === indent && isOther)) open.delete(depth)
    if (!mark) continue
    const step = { number: Number(number), sign: sign!, line, end: start + mark.length - 1 }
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

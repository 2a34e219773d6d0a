import type { Nodes, Parents } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'

/** A number as the text shows it, and the source that it means: repeats of a page have numbers of their own. */
export type CitationNumbers = ReadonlyMap<number, number>

interface Mark {
  start: number
  end: number
  number: number
}

const LINKED = /^\[<sup[^>]*>(\d+)<\/sup>\]\(/
const SUP = /^<sup[^>]*\sdata-citation=[^>]*>$/
const BRACKETS = /\[(\d+)\](?!\()/g

/**
 * Removes the numbers of sources, or turns them into references to footnotes. Only numbers in `numbers` are meant, all
 * when it is absent; everything else in the text stays as it is, to the byte.
 */
export function processCitations(
  text: string,
  mode: 'remove' | 'normalize' = 'remove',
  numbers?: CitationNumbers,
): string {
  let result = ''
  let position = 0
  for (const { start, end, number } of findMarks(text)) {
    const meant = numbers ? numbers.get(number) : number
    if (meant === undefined || start < position) continue
    result += text.slice(position, start)
    position = end
    if (mode === 'normalize') result += `[^${meant}]`
    // The blank before a mark would stand alone now.
    else if (/^(?:[ \t.,;:!?)]|\r?\n|$)/.test(text.slice(end))) result = result.replace(/[ \t]+$/, '')
  }
  return result + text.slice(position)
}

function findMarks(text: string): Mark[] {
  const marks: Mark[] = []
  const placeOf = (node: Nodes) => ({
    start: node.position!.start.offset!,
    end: node.position!.end.offset!,
  })
  const visit = (node: Nodes) => {
    if (!('children' in node)) return
    const { children } = node as Parents
    for (const [index, child] of children.entries()) {
      const { start, end } = placeOf(child)
      const linked = child.type === 'link' && LINKED.exec(text.slice(start, end))
      if (linked) {
        marks.push({ start, end, number: Number(linked[1]) })
        continue
      }
      const [digits, close] = [children[index + 1], children[index + 2]]
      if (
        child.type === 'html' &&
        SUP.test(child.value) &&
        digits?.type === 'text' &&
        /^\d+$/.test(digits.value)
      ) {
        if (close?.type === 'html' && /^<\/sup>$/i.test(close.value)) {
          marks.push({ start, end: placeOf(close).end, number: Number(digits.value) })
        }
      }
      if (child.type === 'text') {
        for (const { 0: mark, 1: number, index: at } of text.slice(start, end).matchAll(BRACKETS)) {
          const markEnd = start + at + mark.length
          if (text[markEnd] !== '(') marks.push({ start: start + at, end: markEnd, number: Number(number) })
        }
      }
      visit(child)
    }
  }
  // Numbers are found by their places in this very text; formulas and tables don't matter to them.
  visit(fromMarkdown(text))
  return marks.toSorted((a, b) => a.start - b.start)
}

export const formatCitationsAsFootnotes = (citations: string): string =>
  citations.replaceAll(/^\[(\d+)\] /gm, '[^$1]: ')

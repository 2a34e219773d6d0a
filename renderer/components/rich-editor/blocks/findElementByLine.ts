import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('RichEditor')

const collapse = (text: string): string => text.replaceAll(/\s+/g, ' ').trim()

/** What a line of Markdown looks like when it is shown: one text, or one for each cell of a table. */
const normalizeMarkdownLine = (line: string): string[] =>
  line
    .replace(/^\s*(?:(?:>|[-*+]|\d+[.)]|#{1,6}|\[[ xX]\])\s+)+/, '')
    .replaceAll(/!?\[([^\]]*)\](?:\([^)]*\)|\[[^\]]*\])/g, '$1')
    .replaceAll(/(\*\*|__|~~|`+|\$\$?)/g, '')
    .replaceAll(/(^|[^\\\w])[*_](\S(?:.*?\S)?)[*_](?!\w)/g, '$1$2')
    .replaceAll(/\\(\W)/g, '$1')
    .split('|')
    .map(collapse)
    .filter(Boolean)

/** The block that shows a line of the Markdown, counted from 1: by its text, and else by about where it should be. */
export function findElementByLine(
  editorDom: Element,
  lineNumber: number,
  lineContent?: string,
  totalLines?: number,
): HTMLElement | undefined {
  const blocks = [...editorDom.children] as HTMLElement[]
  if (blocks.length === 0) {
    logger.warn('No editor blocks found for jump-to-line')
    return undefined
  }
  const last = blocks.length - 1
  const guess = totalLines
    ? Math.min(last, Math.max(0, Math.floor(((lineNumber - 1) / totalLines) * blocks.length)))
    : undefined
  const needles = lineContent ? normalizeMarkdownLine(lineContent) : []
  // A cell can look otherwise than it is written, such as a formula.
  const hits = blocks.map(({ textContent }) => {
    const text = collapse(textContent)
    return needles.filter((needle) => text.includes(needle)).length
  })
  const most = Math.max(1, ...hits)
  const matches = [...blocks.keys()].filter((index) => hits[index] === most)
  const distance = (index: number) => (guess === undefined ? 0 : Math.abs(index - guess))
  const [nearest] = matches.toSorted((a, b) => distance(a) - distance(b))
  const index = nearest ?? guess
  return index === undefined ? undefined : blocks[index]
}

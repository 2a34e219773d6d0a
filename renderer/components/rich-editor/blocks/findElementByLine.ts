import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('RichEditor')

const collapse = (text: string): string => text.replaceAll(/\s+/g, ' ').trim()

/** What a line of Markdown looks like when it is shown. */
const normalizeMarkdownLine = (line: string): string =>
  collapse(
    line
      .replace(/^\s*(?:(?:>|[-*+]|\d+[.)]|#{1,6}|\[[ xX]\])\s+)+/, '')
      .replaceAll(/!?\[([^\]]*)\](?:\([^)]*\)|\[[^\]]*\])/g, '$1')
      .replaceAll(/(\*\*|__|~~|`+|\$\$?)/g, '')
      .replaceAll(/(^|[^\\\w])[*_](\S(?:.*?\S)?)[*_](?!\w)/g, '$1$2')
      .replaceAll(/\\(\W)/g, '$1')
      .split('|')
      .reduce((longest, cell) => (cell.trim().length > longest.length ? cell.trim() : longest), ''),
  )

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
  const needle = lineContent ? normalizeMarkdownLine(lineContent) : ''
  const matches = needle
    ? [...blocks.keys()].filter((index) => collapse(blocks[index]!.textContent).includes(needle))
    : []
  const distance = (index: number) => (guess === undefined ? 0 : Math.abs(index - guess))
  const [nearest] = matches.toSorted((a, b) => distance(a) - distance(b))
  const index = nearest ?? guess
  return index === undefined ? undefined : blocks[index]
}

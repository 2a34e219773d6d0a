import TurndownService from 'turndown'

import { isFormula } from '../../shared/markdown/dollars.ts'
import { toSmallSigns } from '../../shared/markdown/smallSigns.ts'

import { isTable, shapeOf, widthOf } from './tableShape.ts'

/** Converts HTML to Markdown with headings, lists and tables, but without scripts, styles and the like. */
export const htmlToMarkdown = (html: string | HTMLElement): string =>
  service()
    .turndown(typeof html === 'string' ? html.replace(LAST_BREAK, '$2$1') : html)
    .trim()

/**
 * Matches a line break at the end of bold or coloured text. It is moved behind the text, or it would be trimmed with
 * the spaces there.
 */
const LAST_BREAK = /(<br\b[^<>]*>)((?:<\/(?:span|font|b|strong|i|em|u|a)>)+)/gi

let turndown: TurndownService | undefined

function service(): TurndownService {
  if (turndown) return turndown
  turndown = new TurndownService({
    headingStyle: 'atx',
    codeBlockStyle: 'fenced',
    bulletListMarker: '-',
    emDelimiter: '*',
    hr: '---',
    // An empty cell still holds its column.
    blankReplacement: (_content, node) => {
      if (isCell(node)) return cell('', node as HTMLElement)
      // An empty line would end the table.
      if (node.nodeName === 'TR') return ''
      return (node as { isBlock?: boolean }).isBlock ? '\n\n' : ''
    },
  })
  turndown.remove(['title', 'script', 'style', 'noscript', 'template', 'iframe'])
  turndown.addRule('part of a word', {
    filter: (node) => /^(STRONG|B|EM|I)$/.test(node.nodeName) && isInWord(node),
    replacement: (content) => content,
  })
  turndown.addRule('power', {
    filter: 'sup',
    replacement: (content, node) => toSmallSigns('sup', node.textContent ?? '') ?? content,
  })
  turndown.addRule('deleted', {
    filter: ['del', 's', 'strike' as 'del'],
    replacement: (content) => `~~${content}~~`,
  })
  turndown.addRule('box to tick', {
    filter: (node) => node.nodeName === 'INPUT' && node.getAttribute('type') === 'checkbox',
    replacement: (_, node) => {
      const blank = /^\s/.test(node.nextSibling?.textContent ?? '') ? '' : ' '
      return ((node as Element).hasAttribute('checked') ? '[x]' : '[ ]') + blank
    },
  })
  turndown.addRule('heading', {
    filter: ['h1', 'h2', 'h3', 'h4', 'h5', 'h6'],
    replacement: (content, { nodeName }) =>
      `\n\n${'#'.repeat(Number(nodeName[1]))} ${unescapeStart(content)}\n\n`,
  })
  turndown.addRule('paragraph', {
    filter: 'p',
    replacement: (content, node) => `\n\n${isNumbered(node) ? unescapeStart(content) : content}\n\n`,
  })
  turndown.addRule('cell', { filter: ['th', 'td'], replacement: (content, node) => cell(content, node) })
  /** Tables whose first row is written: searching for it from every row would take minutes in a long table. */
  const begun = new WeakSet<Element>()
  turndown.addRule('row', {
    filter: 'tr',
    replacement: (content, node) => {
      const table = node.closest('table')
      if (!table) return `\n${content}`
      const shape = shapeOf(table)
      const isFirst = isTable(shape) && !shape.isWithinCell && !begun.has(table)
      begun.add(table)
      return `\n${content}${isFirst ? `\n|${'---|'.repeat(shape.columns)}` : ''}`
    },
  })
  turndown.addRule('table', { filter: 'table', replacement: (content) => `\n\n${content.trim()}\n\n` })
  turndown.addRule('table part', {
    filter: ['thead', 'tbody', 'tfoot'],
    replacement: (content) => content,
  })
  const { escape } = turndown
  turndown.escape = (text) => unescapeFormulas(unescapeBrackets(unescapeNames(escape(text))))
  return turndown
}

/**
 * Removes needless escapes and soft hyphens, so that a search finds names and URLs as they are. An underscore within a
 * word means nothing in Markdown, and several in a row are a line to write on.
 */
const unescapeNames = (text: string): string =>
  text
    .replaceAll('\u00AD', '')
    .replace(/(?<=\S )\\\*(?= )/g, '*')
    .replace(/(?<!\\)\\\\(?=[\p{L}\p{N}])/gu, '\\')
    .replace(/(?<=[\p{L}\p{N}])(?:\\_)+(?=[\p{L}\p{N}])/gu, (marks) => marks.replaceAll('\\', ''))
    .replace(/(?<=^|\s)(?:\\_)+(?=$|[\s.,;:!?])/g, (marks) => marks.replaceAll('\\', ''))
    .replace(/https?:\/\/\S+/g, (address) => address.replace(/\\([^a-z\d\s])/gi, '$1'))

/**
 * Removes the escapes of brackets that are no link, as in "[date]": where models repeat "\[date\]", users would see a
 * formula.
 */
const unescapeBrackets = (text: string): string =>
  text.replace(/\\\[((?:[^[\]\\]|\\[^[\]])*)\\\](?![([:])/g, '[$1]')

/**
 * Removes the escapes in formulas, since Markdown doesn't interpret the text between dollar signs: "\\frac" would be a
 * line break and a word.
 */
const unescapeFormulas = (text: string): string =>
  text.replace(/(\$\$?)([^$]+)\1/g, (found, dollars: string, escaped: string, at: number) => {
    const tex = escaped.replace(/\\([\\*_[\]`~])/g, '$1')
    const isMeant = dollars === '$$' || isFormula(text.slice(0, at), tex, text.slice(at + found.length))
    return isMeant ? dollars + tex + dollars : found
  })

/**
 * Removes the escape at the start of a heading or cell, where no list or quote can begin: "1. Premises" needs no
 * backslash.
 */
const unescapeStart = (text: string): string => text.replace(/^(\d*)\\([-+=>#.])/, '$1$2')

const NUMBER = /^\s*(\d+)\. /

/**
 * Whether a paragraph such as "3. The tenant …" may become a list item. It reads the same then, unless the paragraph
 * before it would give it another number.
 */
function isNumbered(node: HTMLElement): boolean {
  const [, number] = NUMBER.exec(node.textContent) ?? []
  const before = node.previousElementSibling
  if (!number || before?.nodeName === 'OL' || node.parentElement?.nodeName === 'LI') return false
  const [, last] = (before?.nodeName === 'P' && NUMBER.exec(before.textContent)) || []
  return !last || Number(last) + 1 === Number(number)
}

/** Whether bold or italic text is only a part of a word: Markdown within a word would hide it from every search. */
function isInWord(node: Node): boolean {
  const text = node.textContent ?? ''
  const edges = [
    textBeside(node, 'previousSibling').slice(-1) + text.slice(0, 1),
    text.slice(-1) + textBeside(node, 'nextSibling').slice(0, 1),
  ]
  return edges.some((edge) => /^[\p{L}\p{N}]{2}$/u.test(edge))
}

function textBeside(node: Node, side: 'previousSibling' | 'nextSibling'): string {
  const beside = node[side]
  if (beside) return beside.textContent ?? ''
  const parent = node.parentNode
  return parent && /^(STRONG|B|EM|I|SPAN|A)$/.test(parent.nodeName) ? textBeside(parent, side) : ''
}

const isCell = ({ nodeName }: Node) => nodeName === 'TD' || nodeName === 'TH'

function cell(content: string, node: HTMLElement): string {
  const table = node.closest('table')
  const shape = table && shapeOf(table)
  if (shape && !isTable(shape)) return `\n\n${content}\n\n`
  const text = unescapeStart(content.trim()).replace(/\s*\n\s*/g, ' ')
  if (shape?.isWithinCell) return `${text} `
  const start = node.previousSibling && isCell(node.previousSibling) ? '' : '| '
  // Cells that span several columns or rows leave empty cells in the places they cover.
  const before = ' | '.repeat(shape?.taken.get(node) ?? 0)
  return `${start}${before}${text.replaceAll('|', '\\|')} | ${' | '.repeat(widthOf(node) - 1)}`
}

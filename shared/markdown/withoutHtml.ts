import type { Break, Html, Nodes, Parent, PhrasingContent, Root, RootContent, Text } from 'mdast'

import { forEachNode } from './forEachNode.ts'
import { readMarkdown } from './readMarkdown.ts'
import { holdsWords, type Tagged } from './readTags.ts'
import { toSmallSigns } from './smallSigns.ts'

/** For whoever shows no HTML: the words in it stay, with all for which Markdown has marks. */
export const withoutHtml = <Tree extends Nodes>(tree: Tree): Tree =>
  exchange(tree, (node, parent) => {
    if (node.type !== 'html') return [node]
    return holdsWords(parent) ? wordsOfTag(node, parent) : readMarkdown(blockToMarkdown(node.value)).children
  })

/** For whoever has nothing but the letters of a text, and perhaps some marks of Markdown. */
export const withPlainWords = (tree: Root): Root =>
  exchange(withoutHtml(tree), (node) => (node.type === 'tagged' ? toPlainWords(node) : [node]))

function exchange<Tree extends Nodes>(
  tree: Tree,
  give: (node: RootContent, parent: Nodes & Parent) => readonly RootContent[],
): Tree {
  forEachNode(tree, (parent) => {
    if (!('children' in parent)) return
    const children: readonly RootContent[] = parent.children
    parent.children = children.flatMap((node) => give(node, parent)) as typeof parent.children
  })
  return tree
}

export function toPlainWords({ tag, children }: Tagged): PhrasingContent[] {
  const [word] = children
  if ((tag !== 'sub' && tag !== 'sup') || children.length !== 1 || word?.type !== 'text') return children
  const value = toSmallSigns(tag, word.value)
  return value === undefined ? children : [{ ...word, value }]
}

/** What a tag within a line says: where an item of a list begins, as in a table, and how a word is read. */
export function wordsOfTag(node: Html, parent: Parent): (Text | Break)[] {
  if (/^<\/[uo]l\b/i.test(node.value)) return [{ type: 'break' }]
  if (/^<li\b/i.test(node.value)) return [{ type: 'break' }, { type: 'text', value: '• ' }]
  const bracket = bracketOf(node, parent)
  if (bracket) return [{ type: 'text', value: bracket }]
  // "<!channel>" is for other machines than browsers.
  return /^<(?:\/?[a-z]|!--)/i.test(node.value) ? [] : [{ type: 'text', value: node.value }]
}

/** How a word is read, "漢字<rt>かんじ</rt>", has brackets where it can't stand above; some texts bring them along. */
function bracketOf(node: Html, { children }: Parent): string {
  const [, isEnd] = /^<(\/?)rt\b/i.exec(node.value) ?? []
  if (isEnd === undefined) return ''
  const beside = children[children.indexOf(node) + (isEnd ? 1 : -1)]
  if (beside?.type === 'html' && /^<\/?rp\b/i.test(beside.value)) return ''
  return isEnd ? ')' : '('
}

// ---- blocks of HTML -------------------------------------------------------------------------------------------

/** Nobody reads what stands in them; what has no end goes on to the end. */
const UNSEEN = /<!--[^]*?(?:-->|$)|<(head|script|style|svg|template|title)\b[^]*?(?:<\/\1\s*>|$)/gi
const TABLE = /<table\b[^<>]*>([^]*?)(?:<\/table\s*>|$)/gi
const READING =
  /(?:<rp\b[^<>]*>[^<>]*<\/rp\s*>)?<rt\b[^<>]*>([^<>]*)<\/rt\s*>(?:<rp\b[^<>]*>[^<>]*<\/rp\s*>)?/gi
const HEADING = /<h([1-6])\b[^<>]*>/gi
const ITEM = /<(\/?)([uo]l|li)\b[^<>]*>\s*/gi
/** `readTags` knows them. */
const FORMAT = /^<\/?(?:br|strong|b|em|i|del|s|sub|sup|u|mark|kbd)\b/i
const WITHIN_LINES = /^<\/?(?:a|abbr|code|font|img|ins|label|q|rp|ruby|small|span|time|wbr)\b/i

/** A block as models write it: headings, lists and tables in their simplest form, and the words of everything else. */
export const blockToMarkdown = (html: string): string =>
  html
    .replace(UNSEEN, '')
    .replace(READING, '($1)')
    .replace(TABLE, (_, table: string) => toTable(table))
    .replace(HEADING, (_, depth: string) => `\n\n${'#'.repeat(Number(depth))} `)
    .replace(ITEM, createItemMarks())
    .replace(/<[/!a-z][^<>]*>/gi, (tag) => (FORMAT.test(tag) ? tag : WITHIN_LINES.test(tag) ? '' : '\n\n'))
    // Blanks at the beginning would make code of a line, and a tag alone in it another block of HTML.
    .replace(/^[ \t]*(?:<[^<>]*>[ \t]*$)?/gm, '')
    .replaceAll(INDENT, '   ')
    .trim()

/** Stands for blanks that are meant, while others are taken away. */
const INDENT = '\uE015'

/** To read lists within each other takes longer with each level, and what a model repeats has thousands. */
const DEEPEST = 8

/** Lists are counted, and keep their place within each other. */
function createItemMarks(): (tag: string, isEnd: string, name: string) => string {
  /** The next number of each; none has 0. */
  const open: number[] = []
  return (_, isEnd, name) => {
    if (name.toLowerCase() === 'li') {
      if (isEnd) return ''
      const number = open.at(-1)
      if (number) open[open.length - 1] = number + 1
      const indent = INDENT.repeat(Math.min(Math.max(0, open.length - 1), DEEPEST))
      return `\n${indent}${number ? `${number}.` : '-'} `
    }
    if (isEnd) open.pop()
    else open.push(/^o/i.test(name) ? 1 : 0)
    return open.length === (isEnd ? 0 : 1) ? '\n\n' : ''
  }
}

function toTable(html: string): string {
  const rows = html
    .split(/<tr\b[^<>]*>/i)
    .slice(1)
    .map((row) =>
      Array.from(row.matchAll(/<t[dh]\b[^<>]*>([^]*?)(?=<t[dh]\b|$)/gi), ([, cell]) => toCell(cell!)),
    )
  const columns = rows.reduce((most, { length }) => Math.max(most, length), 0)
  if (columns === 0) return ''
  // Cells beyond those of the head would be left out.
  const [head, ...body] = rows.map(
    (cells, at) => `|${cells.join('|')}|${at ? '' : '|'.repeat(columns - cells.length)}`,
  )
  return `\n\n${[head, `|${'-|'.repeat(columns)}`, ...body].join('\n')}\n\n`
}

const toCell = (html: string): string =>
  html
    .replace(/<[/!a-z][^<>]*>/gi, (tag) => (FORMAT.test(tag) ? tag : ' '))
    .replace(/\s+/g, ' ')
    .replaceAll('|', '\\|')
    .trim()

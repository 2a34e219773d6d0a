import type { Break, Html, Nodes, Parent, PhrasingContent, Root, RootContent, Text } from 'mdast'

import { forEachNode } from './forEachNode.ts'
import { readMarkdown } from './readMarkdown.ts'
import { holdsWords, type Tagged } from './readTags.ts'
import { toSmallSigns } from './smallSigns.ts'

/** Removes HTML for outputs that can't show it. Its text stays, with all formats for which Markdown has syntax. */
export const withoutHtml = <Tree extends Nodes>(tree: Tree): Tree =>
  exchange(tree, (node, parent) => {
    if (node.type !== 'html') return [node]
    return holdsWords(parent) ? wordsOfTag(node, parent) : readMarkdown(blockToMarkdown(node.value)).children
  })

/**
 * Like `withoutHtml`, and also without formats such as subscript, for outputs that have only plain text and perhaps
 * some Markdown.
 */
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

/**
 * Text that replaces a tag within a line: bullets for the list items of a table cell, and brackets around the
 * pronunciation of a word (ruby).
 */
export function wordsOfTag(node: Html, parent: Parent): (Text | Break)[] {
  if (/^<\/[uo]l\b/i.test(node.value)) return [{ type: 'break' }]
  if (/^<li\b/i.test(node.value)) return [{ type: 'break' }, { type: 'text', value: '• ' }]
  const bracket = bracketOf(node, parent)
  if (bracket) return [{ type: 'text', value: bracket }]
  // "<!channel>" is meant for other programs than browsers, so it stays.
  return /^<(?:\/?[a-z]|!--)/i.test(node.value) ? [] : [{ type: 'text', value: node.value }]
}

/**
 * Bracket around the pronunciation in ruby text, "漢字<rt>かんじ</rt>", which can't be shown above the word; none where the
 * text has its own.
 */
function bracketOf(node: Html, { children }: Parent): string {
  const [, isEnd] = /^<(\/?)rt\b/i.exec(node.value) ?? []
  if (isEnd === undefined) return ''
  const beside = children[children.indexOf(node) + (isEnd ? 1 : -1)]
  if (beside?.type === 'html' && /^<\/?rp\b/i.test(beside.value)) return ''
  return isEnd ? ')' : '('
}

// ---- blocks of HTML -------------------------------------------------------------------------------------------

/** Elements whose content is never displayed; an unclosed one extends to the end. */
const UNSEEN = /<!--[^]*?(?:-->|$)|<(head|script|style|svg|template|title)\b[^]*?(?:<\/\1\s*>|$)/gi
const TABLE = /<table\b[^<>]*>([^]*?)(?:<\/table\s*>|$)/gi
const READING =
  /(?:<rp\b[^<>]*>[^<>]*<\/rp\s*>)?<rt\b[^<>]*>([^<>]*)<\/rt\s*>(?:<rp\b[^<>]*>[^<>]*<\/rp\s*>)?/gi
const HEADING = /<h([1-6])\b[^<>]*>/gi
const ITEM = /<(\/?)([uo]l|li)\b[^<>]*>\s*/gi
/** Tags that `readTags` handles. */
const FORMAT = /^<\/?(?:br|strong|b|em|i|del|s|sub|sup|u|mark|kbd)\b/i
const WITHIN_LINES = /^<\/?(?:a|abbr|code|font|img|ins|label|q|rp|ruby|small|span|time|wbr)\b/i

/**
 * Converts a block of HTML into Markdown: headings, lists and tables in their simplest form, and the text of everything
 * else.
 */
export const blockToMarkdown = (html: string): string =>
  html
    .replace(UNSEEN, '')
    .replace(READING, '($1)')
    .replace(TABLE, (_, table: string) => toTable(table))
    .replace(HEADING, (_, depth: string) => `\n\n${'#'.repeat(Number(depth))} `)
    .replace(ITEM, createItemMarks())
    .replace(/<[/!a-z][^<>]*>/gi, (tag) => (FORMAT.test(tag) ? tag : WITHIN_LINES.test(tag) ? '' : '\n\n'))
    // Leading spaces would turn a line into code, and a lone tag would begin another block of HTML.
    .replace(/^[ \t]*(?:<[^<>]*>[ \t]*$)?/gm, '')
    .replaceAll(INDENT, '   ')
    .trim()

/** Stands for the indentation of lists, while other leading spaces are removed. */
const INDENT = '\uE015'

/** Deepest list level: nested lists take longer to parse with each level, and the loops of a model have thousands. */
const DEEPEST = 8

/** Replaces the tags of lists by their Markdown marks; ordered lists are numbered, nested ones indented. */
function createItemMarks(): (tag: string, isEnd: string, name: string) => string {
  /** The next number of each open list; 0 for unordered ones. */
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
  // Cells beyond those of the header would be dropped, so the header is widened.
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

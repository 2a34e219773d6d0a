import type { Break, Html, Nodes, Parent, PhrasingContent, Root, RootContent, Text } from 'mdast'

import { forEachNode } from './forEachNode.ts'
import { readMarkdown } from './readMarkdown.ts'
import { holdsWords, type Tagged } from './readTags.ts'
import { toSmallSigns } from './smallSigns.ts'

/** For whoever shows no HTML: the words in it stay, with all for which Markdown has marks. */
export const readWithoutHtml = (text: string): Root =>
  exchange(readMarkdown(text), (node, parent) => {
    if (node.type !== 'html') return [node]
    return holdsWords(parent) ? wordsOfTag(node, parent) : readMarkdown(blockToMarkdown(node.value)).children
  })

/** The same for a table or a paragraph that has been read. */
export const withoutTags = <Tree extends Nodes>(tree: Tree): Tree =>
  exchange(tree, (node, parent) => (node.type === 'html' ? wordsOfTag(node, parent) : [node]))

/** What a tag within a line says: where an item of a list begins, as in a table, and how a word is read. */
export function wordsOfTag(node: Html, parent: Parent): (Text | Break)[] {
  if (IN_LIST.test(node.value)) return readListTags(parent.children).get(node)!
  const bracket = bracketOf(node, parent)
  if (bracket) return [{ type: 'text', value: bracket }]
  // "<!channel>" is for other machines than browsers.
  return /^<(?:\/?[a-z]|!--)/i.test(node.value) ? [] : [{ type: 'text', value: node.value }]
}

const IN_LIST = /^<\/?(?:[uo]l|li)\b/i

const listWords = new WeakMap<readonly Nodes[], ReadonlyMap<Nodes, (Text | Break)[]>>()

/**
 * What the tags of lists among these nodes say: each item has a line with its mark, and so has what follows the list. Read once
 * for all of them, since a cell may hold thousands.
 */
function readListTags(siblings: readonly Nodes[]): ReadonlyMap<Nodes, (Text | Break)[]> {
  const known = listWords.get(siblings)
  if (known) return known
  const isWord = (node?: Nodes) => node && (node.type === 'text' ? node.value.trim() : node.type !== 'html')
  const words = new Map<Nodes, (Text | Break)[]>()
  const lists = [{ isOrdered: false, items: 0 }]
  let hasWords = false
  for (const [at, node] of siblings.entries()) {
    if (isWord(node)) hasWords = true
    const tag = node.type === 'html' && IN_LIST.exec(node.value)?.[0].toLowerCase()
    if (!tag) continue
    words.set(node, [])
    if (tag === '<ul' || tag === '<ol') lists.push({ isOrdered: tag === '<ol', items: 0 })
    else if (tag === '<li') {
      const list = lists.at(-1)!
      list.items += 1
      const mark: Text = { type: 'text', value: list.isOrdered ? `${list.items}. ` : '• ' }
      words.set(node, hasWords ? [{ type: 'break' }, mark] : [mark])
    } else if (tag !== '</li') {
      if (lists.length > 1) lists.pop()
      if (isWord(siblings[at + 1])) words.set(node, [{ type: 'break' }])
    }
  }
  listWords.set(siblings, words)
  return words
}

/** How a word is read, "漢字<rt>かんじ</rt>", has brackets where it can't stand above; some texts bring them along. */
function bracketOf(node: Html, { children }: Parent): string {
  const [, isEnd] = /^<(\/?)rt\b/i.exec(node.value) ?? []
  if (isEnd === undefined) return ''
  const beside = children[children.indexOf(node) + (isEnd ? 1 : -1)]
  if (beside?.type === 'html' && /^<\/?rp\b/i.test(beside.value)) return ''
  return isEnd ? ')' : '('
}

/** For whoever has nothing but the letters of a text, and perhaps some marks of Markdown. */
export const readPlainMarkdown = (text: string): Root =>
  exchange(readWithoutHtml(text), (node) => (node.type === 'tagged' ? toPlainWords(node) : [node]))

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

// ---- blocks of HTML -------------------------------------------------------------------------------------------

/** Nobody reads what stands in them; what has no end goes on to the end. */
const UNSEEN = /<!--[^]*?(?:-->|$)|<(head|script|style|svg|template|title)\b[^]*?(?:<\/\1\s*>|$)/gi
const TABLE = /<table\b([^]*?)(?:<\/table\s*>|$)/gi
const READING =
  /(?:<rp\b[^<>]*>[^<>]*<\/rp\s*>)?<rt\b[^<>]*>([^<>]*)<\/rt\s*>(?:<rp\b[^<>]*>[^<>]*<\/rp\s*>)?/gi
const HEADING = /<h([1-6])\b[^<>]*>/gi
/** With the paragraph that begins an item, and the end of the one around a list. */
const LIST_TAG = /<(\/?)([uo]l|li)\b[^<>]*>\s*(?:(?<=<li\b[^<>]*>\s*)<p\b[^<>]*>|<\/li>)?\s*/gi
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
    .replace(LIST_TAG, createItemMarks())
    .replace(/<[/!a-z][^<>]*>/gi, (tag) => (FORMAT.test(tag) ? tag : WITHIN_LINES.test(tag) ? '' : '\n\n'))
    // Blanks at the beginning would make code of a line, and a tag alone in it another block of HTML.
    .replace(/^[ \t]*(?:<[^<>]*>[ \t]*$)?/gm, '')
    .replaceAll(INDENT, '   ')
    .trim()

/** Stands for blanks that are meant, while others are taken away. */
const INDENT = '\uE015'

/** To read lists within each other takes longer with each level, and what a model repeats has thousands. */
const DEEPEST = 8

/** Lists keep their numbers, and those within each other their place. */
function createItemMarks(): (tag: string, isEnd: string, name: string) => string {
  const open: (number | undefined)[] = []
  return (tag, isEnd, name) => {
    if (name.toLowerCase() === 'li') {
      if (isEnd) return ''
      const number = open.at(-1)
      if (number !== undefined) open[open.length - 1] = number + 1
      return `\n${INDENT.repeat(Math.min(Math.max(0, open.length - 1), DEEPEST))}${number === undefined ? '-' : `${number}.`} `
    }
    if (isEnd) open.pop()
    else open.push(/^o/i.test(name) ? Number(/\bstart\W*(\d+)/i.exec(tag)?.[1] ?? 1) : undefined)
    if (open.length === (isEnd ? 0 : 1)) return '\n\n'
    // A text may follow.
    return isEnd && !/<\/li/i.test(tag) ? '\n' : ''
  }
}

function toTable(html: string): string {
  const [before = '', ...rows] = html.split(/<tr\b[^<>]*>/i)
  const grid: string[][] = rows.map(() => [])
  // So many columns have empty cells, too. A model that fell into a loop would fill the memory with them.
  const mostFilled = rows.length > 1000 ? 0 : 50
  for (const [top, row] of rows.entries()) {
    let left = 0
    for (const [, attributes = '', cell = ''] of row.matchAll(/<t[dh]\b([^<>]*)>([^]*?)(?=<t[dh]\b|$)/gi)) {
      while (grid[top]![left] !== undefined) left += 1
      const [width, height] =
        left < mostFilled ? [spanOf('col', attributes), spanOf('row', attributes)] : [1, 1]
      for (const line of grid.slice(top, top + height)) {
        for (let at = 0; at < width; at++) line[left + at] = ''
      }
      grid[top]![left] = toCell(cell)
    }
  }
  const columns = grid.reduce((most, { length }) => Math.max(most, length), 0)
  const lines = grid.map((row, index) => {
    const length = index === 0 ? columns : Math.max(row.length, Math.min(columns, mostFilled))
    return `|${Array.from({ length }, (_, at) => row[at] ?? '').join('|')}|`
  })
  lines.splice(1, 0, `|${'-|'.repeat(columns)}`)
  return `\n\n${before.slice(before.indexOf('>') + 1)}\n\n${columns > 0 ? lines.join('\n') : ''}\n\n`
}

/** Over how many columns or rows a cell goes; none goes over thousands. */
const spanOf = (kind: 'col' | 'row', attributes: string): number =>
  Math.min(50, Number(new RegExp(`${kind}span\\W*(\\d+)`, 'i').exec(attributes)?.[1]) || 1)

const toCell = (html: string): string =>
  html
    .replace(/<li\b[^<>]*>/gi, '<br>• ')
    .replace(/<[/!a-z][^<>]*>/gi, (tag) => (FORMAT.test(tag) ? tag : ' '))
    .replace(/\s+/g, ' ')
    .replace(/^ ?<br>(?=•)/, '')
    .replaceAll('|', '\\|')
    .trim()

import type { Html, Nodes, Parent } from 'mdast'

import { replaceRanges } from './ranges.ts'
import { readMarkdown } from './readMarkdown.ts'
import { holdsWords } from './readTags.ts'
import { blockToMarkdown, wordsOfTag } from './withoutHtml.ts'

/**
 * The same text with marks of Markdown in place of its HTML, and addresses where they are named: for editors that show tags and
 * "[1]: https://…" as they are written.
 */
export function writeWithoutHtml(text: string): string {
  if (!/[<&]|\[!|\]:/.test(text)) return text
  const edits: Edit[] = []
  collectEdits(readMarkdown(text), text, edits)
  return replaceRanges(
    text,
    edits.map(([start, end]) => [start, end]),
    (_, index) => edits[index]![2],
  )
}

type Edit = readonly [start: number, end: number, words: string]

/** What stands around words in place of tags. Notes know these tags themselves. */
const MARKS = { strong: 'strong', emphasis: 'em', delete: 's', sub: 'sub', sup: 'sup', u: 'u' } as const
/** "Hi <First name>" has a place to fill in. */
const WORDS_LIKE_A_TAG = /(?<!\\)<(?=\/?[a-z][\w-]*(?:\s[^<>]*)?\/?>)/gi
const ENTITY = /&(?:[a-z][a-z\d]*|#x?[\da-f]+);/gi

function collectEdits(node: Nodes, text: string, edits: Edit[], parent?: Nodes & Parent): void {
  const { start, end } = node.position ?? {}
  if (start?.offset === undefined || end?.offset === undefined) return
  const source = text.slice(start.offset, end.offset)
  if (node.type === 'html') {
    const words = wordsOfHtml(node, parent!, text)
    edits.push([start.offset, words ? end.offset : findNext(text, end.offset, parent), words])
    return
  }
  if (node.type === 'text') {
    const words = readEntities(source, /[*_~`|\\<>&[\]]/)
    edits.push([start.offset, end.offset, words.replaceAll(WORDS_LIKE_A_TAG, '\\$&')])
    return
  }
  if (node.type === 'paragraph' && isRoom(node)) {
    const lines = parent?.type === 'root' ? '\n'.repeat(node.children.length) : ''
    edits.push([start.offset, findNext(text, end.offset, parent), lines])
    return
  }
  if (node.type === 'definition') edits.push([start.offset, findNext(text, end.offset, parent), ''])
  if (node.type === 'image' && source.endsWith(']'))
    edits.push([start.offset, end.offset, `![${node.alt}](<${node.url}>)`])
  if (!('children' in node)) return
  const kind = node.type === 'tagged' ? node.tag : node.type
  const tag = MARKS[kind as keyof typeof MARKS]
  const mark = kind === 'kbd' ? '`' : ''
  const isTagged = source.startsWith('<') && (tag || node.type === 'tagged')
  const [opening = '', closing = ''] = isTagged ? source.match(/^<.*?>|<[^<]*>$/g)! : []
  if (opening) edits.push([start.offset, start.offset + opening.length, tag ? `<${tag}>` : mark])
  const [title] = node.children
  const [alert] = node.type === 'blockquote' && title && !title.position ? /\[!\w+\]/.exec(source)! : []
  if (alert) {
    const at = start.offset + source.indexOf(alert)
    edits.push([at, at + alert.length, `**${alert[2]}${alert.slice(3, -1).toLowerCase()}**`])
  }
  for (const child of node.children) collectEdits(child, text, edits, node)
  const last = node.children.at(-1)?.position?.end.offset
  if (last && node.type === 'link' && source.endsWith(']')) edits.push([last, end.offset, `](<${node.url}>)`])
  if (closing) edits.push([end.offset - closing.length, end.offset, tag ? `</${tag}>` : mark])
}

/** "<br><br>" between two texts */
const isRoom = ({ children }: Parent): boolean =>
  children.length > 0 && children.every(({ type }) => type === 'break')

/** A note shows empty lines where there are more than one. Within lists and quotes more than a line end parts two blocks. */
const findNext = (text: string, end: number, parent?: Nodes): number =>
  parent?.type === 'root' ? end + /^\n*/.exec(text.slice(end, end + 9))![0].length : end

function wordsOfHtml(node: Html, parent: Nodes & Parent, text: string): string {
  if (holdsWords(parent))
    return wordsOfTag(node, parent)
      .map((word) => (word.type === 'text' ? word.value : '<br>'))
      .join('')
  const { offset = 0, column } = node.position!.start
  const line = offset - column + 1
  const indent = text.slice(line, offset).replaceAll(/[^\s>]/g, ' ')
  const block = blockToMarkdown(node.value)
  // A tag without an end is a text, and would be read again without an end.
  const words = block === node.value ? block : writeWithoutHtml(block)
  // Tags end the text above them, and a table would go on with it.
  const isLate = words && /\S[ \t]*\n$/.test(text.slice(Math.max(0, line - 9), line))
  return (isLate ? `\n${words}` : words).replaceAll('\n', `\n${indent}`)
}

/** Signs in place of their names, such as "&nbsp;", but for those that would mean something else then. */
export const readEntities = (source: string, kept: RegExp): string =>
  source.replace(ENTITY, (name) => {
    const [paragraph] = readMarkdown(name).children
    const sign = paragraph?.type === 'paragraph' && paragraph.children[0]
    return sign && sign.type === 'text' && !kept.test(sign.value) ? sign.value : name
  })

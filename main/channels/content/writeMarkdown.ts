import { sourceOfFormula } from '@shared/markdown/formulas'
import { writeAnswer } from '@shared/markdown/keepLines'
import { readAnswer, readMarkdown } from '@shared/markdown/readMarkdown'
import { holdsWords } from '@shared/markdown/readTags'
import { numbersOf } from '@shared/markdown/remarkAnswer'
import { CJK } from '@shared/markdown/remarkCjk'
import { toStandardBold } from '@shared/markdown/standardBold'
import {
  blockToMarkdown,
  toPlainWords,
  withoutHtml,
  withPlainWords,
  wordsOfTag,
} from '@shared/markdown/withoutHtml'
import type { Link, Nodes, Parent, Table } from 'mdast'

/** What sets the dialects of the platforms apart. All know bold, italics, struck text and code by the same marks. */
interface ChatDialect {
  /** It knows none of the marks, and shows them as they are. */
  isPlain?: boolean
  escapeText(text: string): string
  escapeCode(code: string): string
  /** Both parts are written already. */
  link(text: string, url: string): string
  escapeUrl(url: string): string
  /** Before each line of a quote. */
  quote: string
  /** A block of code may name its language. */
  hasLanguages: boolean
  /** Bold text is only read between blanks, which Chinese and Japanese don't have: what stands there instead. */
  unseenBlank?: string
}

/** Turns what models write into the dialect of a platform. Tables, which none of them has, become letters of one width. */
export function createMarkdownWriter(dialect: ChatDialect): (markdown: string) => string {
  const { isPlain, escapeText, escapeCode, escapeUrl, quote, hasLanguages, unseenBlank = '' } = dialect
  const marked = (sign: string, text: string): string => (isPlain ? text : sign + text + sign)
  const block = (code: string, language?: string): string => (isPlain ? code : fenced(code, language))
  const inside = ({ children }: { children: readonly Nodes[] }): string =>
    children
      .map((node, index) => {
        if (!MARKS[node.type]) return write(node)
        const [before, after] = [children[index - 1], children[index + 1]].map(
          (next) => next && plainTextOf(next),
        )
        const isBetween = (letter = ' ') => /\w|[^\0-\x7f]/.test(letter)
        return (
          (isBetween(before?.at(-1)) ? unseenBlank : '') +
          write(node) +
          (isBetween(after?.[0]) ? unseenBlank : '')
        )
      })
      .join('')
  const blocks = (children: readonly Nodes[], gap = '\n\n'): string =>
    children.map(write).filter(Boolean).join(gap)
  const link = (words: string, url: string): string =>
    LEADS_OUT.test(url) ? dialect.link(words, escapeUrl(url)) : words

  const around = new Set<string>()
  /** Marks around nothing, and those within their like, mean nothing, and may have the whole message refused. */
  function format(node: Parent, mark: (text: string) => string, writeInside = inside): string {
    if (around.has(node.type)) return writeInside(node)
    around.add(node.type)
    try {
      const text = writeInside(node)
      return text && mark(text)
    } finally {
      around.delete(node.type)
    }
  }

  function write(node: Nodes): string {
    switch (node.type) {
      case 'text':
        return escapeText(node.value)
      case 'math':
        return block(escapeCode(node.value))
      case 'inlineMath': {
        // Its stars and backslashes would be marks anywhere but in code.
        const source = sourceOfFormula(node)
        return isPlain || source === node.value ? escapeText(source) : marked('`', escapeCode(node.value))
      }
      case 'inlineCode':
        return marked('`', escapeCode(node.value))
      case 'code':
        return block(escapeCode(node.value), hasLanguages ? escapeCode(node.lang ?? '') : '')
      case 'strong':
        return format(node, (text) => marked('*', text))
      case 'heading':
        // Bold within bold is refused.
        return marked('*', escapeText(plainTextOf(node)))
      case 'emphasis':
        return format(node, (text) => marked('_', text))
      case 'delete':
        return format(node, (text) => marked('~', text))
      case 'link':
        return format(node, (text) => link(text, node.url))
      case 'image':
        return around.has('link')
          ? escapeText(node.alt || 'image')
          : link(escapeText(node.alt || 'image'), node.url)
      case 'break':
        return '\n'
      case 'thematicBreak':
        return '———'
      case 'blockquote':
        return format(
          node,
          (text) => text.replace(/^/gm, quote),
          ({ children }) => blocks(children),
        )
      case 'list':
        return node.children
          .map((item, index) => {
            const mark = node.ordered ? escapeText(`${numbersOf(node)[index]}.`) : '•'
            const check = item.checked == null ? '' : item.checked ? '☑ ' : '☐ '
            const words = item.children[0]?.type === 'paragraph' ? '' : '\n'
            return `${mark} ${check}${indent(words + blocks(item.children, '\n'))}`
          })
          .join('\n')
      case 'table':
        return [block(escapeCode(tableAsText(node))), ...hiddenLinks(node).map(write)].join('\n')
      case 'root':
        return blocks(node.children)
      case 'footnoteReference':
        return escapeText(`[${node.label ?? node.identifier}]`)
      case 'footnoteDefinition':
        return escapeText(`[${node.label ?? node.identifier}] `) + blocks(node.children)
      case 'definition':
        return ''
      default:
        return 'children' in node ? inside(node) : 'value' in node ? escapeText(node.value) : ''
    }
  }
  return (markdown) => write(withPlainWords(readAnswer(markdown))).trim()
}

/** Quotes are known at the edge alone, and code would be copied with the blanks before it. */
const indent = (text: string) =>
  text.replace(/^```[^]*?\n```$|\n(?!```|[\n>]|$)/gm, (part) => (part === '\n' ? '\n   ' : part))

const fenced = (code: string, language = '') => `\`\`\`${language}\n${code}\n\`\`\``

function plainTextOf(node: Nodes): string {
  if (node.type === 'math' || node.type === 'inlineMath') return sourceOfFormula(node).replaceAll('\n', ' ')
  if (node.type === 'break') return ' '
  if (node.type === 'tagged') return toPlainWords(node).map(plainTextOf).join('')
  return 'children' in node ? node.children.map(plainTextOf).join('') : 'value' in node ? node.value : ''
}

function tableAsText({ children }: Table): string {
  const rows = children.map((row) => row.children.map(plainTextOf))
  const widths = rows[0]!.map((_, column) => Math.max(...rows.map((row) => widthOf(row[column]))))
  const line = (cells: readonly string[]) =>
    cells.map((cell, at) => cell + ' '.repeat(Math.max(0, (widths[at] ?? 0) - widthOf(cell)))).join(' | ')
  const [head = [], ...body] = rows
  return [line(head), widths.map((width) => '-'.repeat(width)).join('-|-'), ...body.map(line)].join('\n')
}

/** Nobody in a chat can open the files of this computer. */
const LEADS_OUT = /^(?:https?|mailto|tel):/i

/** Letters of one width can't be clicked, so the links of a table follow it, unless their words are the address. */
function hiddenLinks(node: Nodes): Link[] {
  if (node.type === 'link')
    return node.url.endsWith(plainTextOf(node)) || !LEADS_OUT.test(node.url) ? [] : [node]
  return 'children' in node ? node.children.flatMap(hiddenLinks) : []
}

/** Letters of the same width: those of Chinese, Japanese and Korean take two. */
const widthOf = (text = ''): number =>
  Array.from(text).reduce((width, letter) => width + (CJK.test(letter) ? 2 : 1), 0)

/** For platforms that read Markdown as it is, but know no tables, HTML, pictures, formulas, footnotes and boxes to tick. */
export function toSimpleMarkdown(markdown: string, { keepsTables = false } = {}): string {
  const text = writeAnswer(markdown)
  return /[|<$[]/.test(text) ? rewrite(readMarkdown(text), text, keepsTables).trim() : text
}

/** The same for those that have tables, and read bold words by the letter. */
export const toStandardMarkdown = (markdown: string): string =>
  toStandardBold(toSimpleMarkdown(markdown, { keepsTables: true }))

const MARKS: Partial<Record<Nodes['type'], string>> = { strong: '**', emphasis: '*', delete: '~~' }

/** The source of a node, with other words for what would show as tags and bars. */
function rewrite(node: Nodes, text: string, keepsTables: boolean, parent?: Parent): string {
  const { start, end } = node.position!
  const source = text.slice(start.offset, end.offset)
  const isTag = source.startsWith('<')
  const [quote = ''] = /^(?: *>)+ ?/.exec(text.slice(start.offset! - start.column + 1, start.offset)) ?? []
  const inQuote = (words: string) => words.replaceAll('\n', `\n${quote}`)
  if (node.type === 'table' && !keepsTables) {
    const links = hiddenLinks(withoutHtml(node)).map((link) => `[${plainTextOf(link)}](<${link.url}>)`)
    return inQuote([fenced(tableAsText(node)), ...links].join('\n'))
  }
  if (node.type === 'html') {
    if (parent && holdsWords(parent as Nodes))
      return wordsOfTag(node, parent)
        .map((word) => (word.type === 'break' ? inQuote('\n') : word.value))
        .join('')
    const words = blockToMarkdown(node.value)
    return inQuote(words === node.value ? words : rewrite(readMarkdown(words), words, keepsTables))
  }
  if (node.type === 'math') return inQuote(fenced(node.value))
  // As it stands in the source, since its bars would be borders in a table.
  if (node.type === 'inlineMath')
    return sourceOfFormula(node) === node.value ? node.value : `\`${source.replaceAll(/^\$+|\$+$/g, '')}\``
  if (node.type === 'tagged') return plainTextOf(node)
  // Chats know no tags, and some would show the backslash.
  if (node.type === 'text') return source.replaceAll('\\<', '<')
  if (node.type === 'definition') return ''
  if (node.type === 'link' || node.type === 'image') {
    const isOpen = LEADS_OUT.test(node.url)
    const words = () =>
      node.type === 'image'
        ? node.alt || 'image'
        : node.children.map((child) => rewrite(child, text, keepsTables, node)).join('')
    if (!isOpen) return words()
    // The address of "[Report][1]" stands elsewhere.
    if (source.endsWith(']')) return `[${words()}](<${node.url}>)`
  }
  if (node.type === 'image' && parent?.type === 'link') return node.alt || 'image'
  if (node.type === 'image') return source.replace(/^!(?:\[\])?/, node.alt ? '' : '[image]')
  if (node.type === 'footnoteReference') return `[${node.label ?? node.identifier}]`
  if (node.type === 'break' && isTag) return inQuote('\n')
  if (!('children' in node)) return source
  const mark = (isTag && MARKS[node.type]) || ''
  const [opening = '', closing = ''] = mark ? source.match(/^<.*?>|<[^<]*>$/g)! : []
  let written = mark
  let at = start.offset! + opening.length
  for (const child of node.children) {
    if (!child.position) continue // It came out of the node before it.
    const words = rewrite(child, text, keepsTables, node)
    // Comments and places of links leave no gaps.
    if (words || node.type !== 'root') written += text.slice(at, child.position.start.offset) + words
    at = child.position.end.offset!
  }
  written += text.slice(at, end.offset! - closing.length) + mark
  // Its bars are borders, and what began a new line in it would end it.
  if (node.type === 'tableCell') return written.replaceAll('\n', ' ')
  const [title] = node.children
  if (node.type === 'blockquote' && title && !title.position)
    return written.replace(/\[!\w+\]/, `**${plainTextOf(title)}**`)
  if (node.type === 'footnoteDefinition') return written.replace(/^\[\^(.+?)\]:/, '[$1]')
  if (node.type === 'listItem' && node.checked != null)
    return written.replace(/\[.\]/, node.checked ? '☑' : '☐')
  return written
}

import { isFormula } from '@shared/markdown/dollars'
import { CJK, CJK_PUNCTUATION, EMOJI, GAP, LABEL_END, MULTIPLICATION } from '@shared/markdown/remarkCjk'
import type { JSONContent } from '@tiptap/core'
import { MarkdownManager } from '@tiptap/markdown'
import type { Node, Schema } from '@tiptap/pm/model'

import { EMPTY_LINE, noteNodes } from '../nodes'
import { ADDRESS } from '../nodes/EnhancedLink'
import { markFormats } from '../nodes/formats'
import { BlockMath, InlineMath } from '../nodes/formulas'

/** A piece of the text that stands by itself. */
export interface Block {
  kind: string
  text: string
}

/** Reads and writes single blocks of Markdown. All texts end their lines with a line feed. */
interface Dialect {
  split: (text: string) => Block[]
  /** `definitions`: where the links lead that only name their place. Throws for what the editor has no nodes for. */
  read: (schema: Schema, text: string, definitions?: string) => Node[]
  /** `hasTags`: all formats are written as tags, whatever stands beside them. */
  write: (nodes: readonly Node[], hasTags?: boolean) => string
  /** What other programs would show. */
  show: (text: string, definitions?: string) => string
}

let dialect: Dialect | undefined
export const getDialect = (): Dialect => (dialect ??= createDialect())

function createDialect(): Dialect {
  const manager = new MarkdownManager({ extensions: noteNodes })
  // As other programs read it: without the ways of the editor's lists and tables, but with formulas.
  const plain = new MarkdownManager({ extensions: [BlockMath, InlineMath] }).instance
  // "[^1]: Word" is a note at the foot, no address.
  const def = (source: string) => (/^ {0,3}\[\^/.test(source) ? undefined : false)
  const { emStrong: readEmphasis, url: readAddress, list: readList } = plain.Tokenizer.prototype
  const tokenizer = {
    def,
    list(this: InstanceType<typeof plain.Tokenizer>, source: string) {
      const list = readList.call(this, source)
      const last = list?.items.at(-1)
      if (last) last.raw = endItems(last.raw)
      return list
    },
    del(this: InstanceType<typeof plain.Tokenizer>, source: string, masked: string, before = '') {
      // "5~10 €, 3~4 days" are ranges.
      if (/^~(?!~)/.test(source)) return undefined
      const marked = findCjkFormat(source, masked.slice(-source.length), before)
      if (marked?.type !== 'del') return false
      return { ...marked, type: marked.type, tokens: this.lexer.inlineTokens(marked.text) }
    },
    emStrong(this: InstanceType<typeof plain.Tokenizer>, source: string, masked: string, before = '') {
      const marked = findCjkFormat(source, masked.slice(-source.length), before)
      if (!marked || marked.type === 'del') {
        if ((before + source).search(GAP) === before.length) {
          const [raw] = /^_+/.exec(source)!
          // Any token may come from here; the types name only those of the standard.
          return { type: 'text', raw, text: raw } as never
        }
        const signs = (before + masked.slice(-source.length)).replace(MULTIPLICATION, (sign) =>
          '+'.repeat(sign.length),
        )
        if (signs[before.length] === '+' && source[0] === '*') return undefined
        return readEmphasis.call(this, source, signs.slice(before.length), before)
      }
      const { text, type } = marked
      return { ...marked, type, tokens: this.lexer.inlineTokens(text) }
    },
    url(this: InstanceType<typeof plain.Tokenizer>, source: string) {
      const end = source.search(CJK_PUNCTUATION)
      return end > 0 && readAddress.call(this, source.slice(0, end))
    },
  }
  for (const instance of [manager.instance, plain]) instance.use({ tokenizer })
  manager.instance.use({
    tokenizer: {
      // To-dos are a list of their own. The framework parts them itself, but takes their further lines for paragraphs.
      list(this: InstanceType<typeof plain.Tokenizer>, source: string) {
        const list = tokenizer.list.call(this, source)
        const task = list && !list.ordered ? list.items.findIndex((item) => item.task) : 0
        if (!list || task < 1) return list
        const items = list.items.slice(0, task)
        const { length } = items.map(({ raw }) => raw).join('')
        return { ...list, items, raw: list.raw.slice(0, length) }
      },
    },
  })
  const renderer = ({ type, text }: { type: string; text?: string }) => `<code ${type}>${text?.trim()}</code>`
  plain.use({
    extensions: [
      { name: 'blockMath', renderer },
      { name: 'inlineMath', renderer },
    ],
  })
  const withDefinitions = (text: string, definitions = '') =>
    definitions && text.includes(']') ? `${text}\n\n${definitions}` : text

  return {
    split: (text) => {
      const blanks = [...text.matchAll(EMPTY_ITEM)]
      let at = 0
      return plain.lexer(text.replaceAll(EMPTY_ITEM, '$1')).map(({ type, raw }) => {
        const start = at
        at += raw.length
        // What was left out belongs to the piece before it.
        while (blanks[0] && blanks[0].index + blanks[0][1]!.length <= at) at += blanks.shift()![2]!.length
        return { kind: type, text: text.slice(start, at) }
      })
    },
    read: (schema, text, definitions) =>
      breakLines(manager.parse(withDefinitions(endItems(text), definitions)).content ?? []).map((json) => {
        const node = schema.nodeFromJSON(json)
        node.check()
        return node
      }),
    write: (nodes, hasTags = false) => {
      const { content, codes } = prepare(
        nodes.map((node) => node.toJSON() as JSONContent),
        hasTags,
      )
      return emptyItems(manager.serialize({ type: 'doc', content }))
        .replaceAll(new RegExp(`[ \\t]*${EMPTY_LINE}`, 'g'), '')
        .replaceAll(ADDRESSES, (_, address: string) => `<${unmark(address)}>`)
        .replaceAll(OTHER_ITEM, '$1) ')
        .replaceAll(GUARD, '\\')
        .replaceAll(CODES, (_, index: string) => writeCode(codes[Number(index)]!))
        .trimEnd()
    },
    show: (text, definitions) =>
      endFormats(
        plain.parse(withDefinitions(text.replaceAll(EMPTY_ITEM, '$1'), definitions), { async: false }),
      )
        // Whether items of a list stand close to each other is a matter of looks.
        .replaceAll(/<\/p>\s*<p>/g, '¶')
        .replaceAll(/<\/?p>/g, ' ')
        .replaceAll(/\s+/g, ' ')
        .replaceAll(/> | </g, (edge) => edge.trim())
        .replaceAll('&gt;', '>')
        .replaceAll(/<(\/?)s>/gi, '<$1del>')
        .replaceAll(/<br\s*\/?>/gi, '<br>')
        .replaceAll('&#124;', '|')
        // A bold link or a bold text that is a link.
        .replaceAll(/(?:<[^>]+>){2,}/g, (tags) =>
          tags
            .match(/<[^>]+>/g)!
            .toSorted()
            .join(''),
        ),
  }
}

/**
 * Chinese, Japanese and Korean have no blanks between their words, and the standard goes by these: "**注意：**请先备份" would show
 * its asterisks, and "~~旧的。~~新的" its tildes. So it is with '🍓**"Fizz"**🍓'. In `masked` those that mean nothing are something else.
 */
function findCjkFormat(source: string, masked: string, before: string) {
  const mark = /^(?:\*{1,3}|~~)(?![*~\s])/.exec(source)?.[0]
  if (!mark) return undefined
  const sign = `\\${mark[0]}`
  const end = new RegExp(`(?<![${sign}\\s])${sign}{${mark.length}}(?!${sign})`, 'g')
  end.lastIndex = mark.length
  const index = end.exec(masked)?.index
  if (!index) return undefined
  const text = source.slice(mark.length, index)
  const raw = mark + text + mark
  const after = source.charAt(raw.length)
  const isLabel = mark === '**' && LABEL_END.test(text.at(-1) + after)
  const isAmongEmojis = EMOJI.test(before + after)
  if (!isLabel && !isAmongEmojis && !CJK.test(before + text[0] + text.at(-1) + after)) return undefined
  if (mark === '~~') return { type: 'del' as const, raw, text }
  if (mark === '***') return { type: 'em' as const, raw, text: `**${text}**` }
  return { type: mark === '**' ? ('strong' as const) : ('em' as const), raw, text }
}

/** Formulas, footnotes, pictures and new lines look the same in bold words, and the editor has them between these. */
function endFormats(html: string): string {
  const open: string[] = []
  const between =
    /<(\/?)(strong|em|del|s)>|<code inlineMath>[^<]*<\/code>|<(?:br|img)\b[^>]*>|\[\^[^\]\s]+\]/gi
  return html
    .replaceAll(between, (found, isEnd: string | undefined, tag: string | undefined) => {
      if (tag && isEnd) open.pop()
      else if (tag) open.push(tag)
      if (tag) return found
      const ends = open.map((name) => `</${name}>`).toReversed()
      return [...ends, found, ...open.map((name) => `<${name}>`)].join('')
    })
    .replaceAll(/<(strong|em|del|s)>(?:\s|<(strong|em|del|s)>\s*<\/\2>)*<\/\1>/gi, ' ')
}

const ADDRESSES = new RegExp(`${ADDRESS.start}([^]*?)${ADDRESS.end}`, 'g')

/** An address is no text: nothing in it has a meaning that must be taken away. */
export const unmark = (address: string): string =>
  address
    .replaceAll(/\\(.)/g, '$1')
    .replaceAll(/&(lt|gt|amp);/g, (_, name: string) => ({ lt: '<', gt: '>' })[name] ?? '&')

/** Behind the mark of an empty item no parser wants a blank: a list would not begin there. */
const EMPTY_ITEM = /^([ \t>]*(?:[-*+]|\d+[.)]))([ \t]{1,3})$/gm

/** Only an empty task needs one. */
const endItems = (text: string): string =>
  text.replaceAll(EMPTY_ITEM, '$1').replaceAll(/^(?:[ \t>]*(?:[-*+]|\d+[.)]))+ \[[ x]\]$/gim, '$& ')

const indentOf = (line = ''): number => line.search(/\S|$/)

/** An empty item needs something in it only where it would underline the text above. What belongs to it stands right below. */
function emptyItems(text: string): string {
  if (!text.includes('&nbsp;')) return text
  const lines = text.split('\n')
  const isText = (line = '') => !/^\s*(?:[-*+]|\d+[.)])(?:\s|$)/.test(line)
  const isEmpty = (line: string | undefined, index: number) => {
    if (line === undefined || !/^\s*(?:-|\d+\.) &nbsp;$/.test(line)) return false
    const distance = indentOf(lines[index - 1]) - indentOf(line)
    return distance > 0 || (distance === 0 && !isText(lines[index - 1]))
  }
  return lines
    .map((line, index) => (isEmpty(line, index) ? line.replace(' &nbsp;', '') : line))
    .filter((line, index) => {
      const above = lines[index - 1]
      return line || !isEmpty(above, index - 1) || indentOf(lines[index + 1]) <= indentOf(above)
    })
    .join('\n')
}

/** An empty item, with what `emptyItems` leaves in it. */
const isFilled = ([only, ...rest]: JSONContent[] = []): boolean =>
  only?.attrs?.source === '&nbsp;' && rest.length === 0

const VERBATIM = new Set(['codeBlock', 'sourceBlock'])

/** To-dos with empty lines between them are one list, as other items are. */
function joinTasks(nodes: JSONContent[]): JSONContent[] {
  const joined: JSONContent[] = []
  for (const node of nodes) {
    const last = joined.at(-1)
    if (node.type === 'taskList' && last?.type === 'taskList')
      joined.splice(-1, 1, { ...last, content: [...last.content!, ...node.content!] })
    else joined.push(node)
  }
  return joined
}

/** The editor would take a line feed within a text for a blank. */
function breakLines(nodes: JSONContent[]): JSONContent[] {
  return joinTasks(nodes).flatMap((node) => {
    if (VERBATIM.has(node.type!)) return [node]
    if (node.type === 'listItem' && isFilled(node.content?.[0]?.content)) {
      return [{ ...node, content: [{ type: 'paragraph' }, ...breakLines(node.content!.slice(1))] }]
    }
    if (node.type === 'blockquote' && !node.content?.length)
      return [{ ...node, content: [{ type: 'paragraph' }] }]
    if (node.content) return [{ ...node, content: breakLines(node.content) }]
    if (!node.text?.includes('\n')) return [node]
    if (node.marks?.some(({ type }) => type === 'code')) {
      return [{ ...node, text: node.text.replaceAll('\n', ' ') }]
    }
    return node.text
      .split('\n')
      .flatMap((text, index) => [
        ...(index > 0 ? [{ type: 'softBreak', marks: node.marks }] : []),
        ...(text ? [{ ...node, text }] : []),
      ])
  })
}

/** Stands where a backslash belongs that the framework doesn't write. */
const GUARD = '\uE012'
const LINE_MARK = /^(\s*\d*)((?<=\d)[.)](?=\s|$)|(?<!\d)[-+#=])/
/** Signs there are taken for a part of the mark at the beginning. */
const HEADING_END = /(?<=^|\s)#+\s*$/
const LINE_BREAKS = new Set(['softBreak', 'hardBreak'])
/** The framework would write marks into the code when they end before it does. */
const CODES = /\uE013(\d+)\uE014/g

/**
 * Back again: a link or a bold text may go on behind the end of a line. What only looks like a formula, or at the beginning of
 * a line like a list or a heading, is marked as text.
 */
function prepare(nodes: JSONContent[], hasTags: boolean): { content: JSONContent[]; codes: string[] } {
  const codes: string[] = []
  const prepareAll = (children: JSONContent[], parent?: string, isInTable = false): JSONContent[] =>
    partFormulas(markFormats(children, hasTags)).map((node, index, siblings) => {
      if (VERBATIM.has(node.type!)) return node
      // Three dashes would make a heading of the text above them in an item.
      if (node.type === 'horizontalRule' && parent)
        return { type: 'sourceBlock', content: [{ type: 'text', text: '***' }] }
      // A heading is one line.
      if (parent === 'heading' && LINE_BREAKS.has(node.type!))
        return { type: 'inlineSource', attrs: { source: '<br>' } }
      if (node.type === 'softBreak') return { type: 'text', text: '\n', marks: node.marks }
      if (node.content) {
        const content = prepareAll(node.content, node.type, isInTable || node.type === 'table')
        return { ...node, content: hasOtherSign(siblings, index) ? content.map(withOtherSign) : content }
      }
      if (node.type === 'inlineMath' && isInTable) return withDoubleBars(node)
      if (!node.text) return node
      const marks = node.marks?.filter(({ type }) => type !== 'code')
      if (marks?.length !== node.marks?.length) {
        const code = isInTable ? node.text.replaceAll('|', '\\|') : node.text
        return { ...node, marks, text: `\uE013${codes.push(code) - 1}\uE014` }
      }
      const isLineStart = index === 0 || LINE_BREAKS.has(siblings[index - 1]!.type!)
      let text = node.text.replaceAll('$', `${GUARD}$`)
      if (parent === 'heading' && !siblings[index + 1]) text = text.replace(HEADING_END, `${GUARD}$&`)
      return { ...node, text: isLineStart ? text.replace(LINE_MARK, `$1${GUARD}$2`) : text }
    })
  return { content: prepareAll(nodes), codes }
}

/** Stands where an item has another sign than the framework writes. */
const OTHER_SIGN = '\uE016'
const OTHER_ITEM = new RegExp(`(\\d)\\. ${OTHER_SIGN}`, 'g')

/** Of two lists right after each other every second one, or they would be one. */
function hasOtherSign(siblings: readonly JSONContent[], index: number): boolean {
  let place = 0
  while (siblings[index - place]?.type === 'orderedList') place += 1
  return place > 0 && place % 2 === 0
}

function withOtherSign(item: JSONContent): JSONContent {
  const [words, ...rest] = item.content ?? []
  if (words?.type !== 'paragraph') return item
  const sign = { type: 'text', text: OTHER_SIGN }
  return { ...item, content: [{ ...words, content: [sign, ...(words.content ?? [])] }, ...rest] }
}

/** Another formula or a digit right behind it would make a price of a formula. */
const partFormulas = (siblings: readonly JSONContent[]): JSONContent[] =>
  siblings.flatMap((node, index) => {
    if (node.type !== 'inlineMath') return [node]
    const next = siblings[index + 1]
    const after = next?.type === 'inlineMath' ? '$' : next?.marks?.length ? '' : (next?.text ?? '')
    const latex = String(node.attrs?.latex)
    const isRead = node.attrs?.isDisplayed ? after !== '$' : isFormula('', latex, after.slice(0, 2))
    return isRead || !isFormula('', latex, '') ? [node] : [node, { type: 'text', text: ' ' }]
  })

/** In a table "\|" would come back as a single bar. */
const withDoubleBars = (formula: JSONContent): JSONContent => {
  const latex = String(formula.attrs?.latex).replaceAll(/\\\\|\\\|/g, (found) =>
    found === '\\|' ? '\\Vert{}' : found,
  )
  return { ...formula, attrs: { ...formula.attrs, latex } }
}

function writeCode(code: string): string {
  const fence = '`'.repeat(Math.max(0, ...(code.match(/`+/g) ?? []).map(({ length }) => length)) + 1)
  const edge = /^`|`$|^ .* $/.test(code) ? ' ' : ''
  return fence + edge + code + edge + fence
}

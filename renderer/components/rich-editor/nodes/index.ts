import {
  type Extensions,
  InputRule,
  type JSONContent,
  type MarkdownRendererHelpers,
  type MarkdownToken,
} from '@tiptap/core'
import { Code } from '@tiptap/extension-code'
import { CodeBlock } from '@tiptap/extension-code-block'
import { ListItem, OrderedList, TaskItem, TaskList } from '@tiptap/extension-list'
import { Paragraph } from '@tiptap/extension-paragraph'
import { TableCell, TableHeader, TableRow } from '@tiptap/extension-table'
import type { EditorState } from '@tiptap/pm/state'
import { StarterKit } from '@tiptap/starter-kit'

import { EnhancedImage } from './EnhancedImage'
import { EnhancedLink } from './EnhancedLink'
import { asNoteFormat, Subscript, Superscript } from './formats'
import { BlockMath, InlineMath } from './formulas'
import { MarkdownTable } from './MarkdownTable'
import { InlineSource, SoftBreak, SourceBlock, YamlFrontMatter } from './sources'

/** A picture is part of its line, also when it stands there alone. */
const NoteParagraph = Paragraph.extend({
  parseMarkdown: (token, { createNode, parseInline }) =>
    createNode('paragraph', undefined, parseInline(token.tokens ?? [])),
  // The framework would put a blank into an empty one.
  renderMarkdown: ({ content = [] }, { renderChildren }) => renderChildren(content),
})

/** Its fence is longer than any within it. */
export const NoteCodeBlock = CodeBlock.extend({
  parseMarkdown: (token, { createNode, createTextNode }) =>
    createNode('codeBlock', { language: token.lang || null }, token.text ? [createTextNode(token.text)] : []),
  renderMarkdown: ({ attrs, content = [] }) => {
    const code = content.map(({ text }) => text).join('')
    const fences = code.match(/^ *`{3,}/gm) ?? []
    const fence = '`'.repeat(Math.max(2, ...fences.map((found) => found.trim().length)) + 1)
    return `${fence}${attrs?.language ?? ''}\n${code}\n${fence}`
  },
})

/** A link may be code, too. */
const NoteCode = Code.extend({ excludes: '' })

/** Stands in a line that is empty for good: the framework would fill it with blanks. */
export const EMPTY_LINE = '\uE015'

/** A text below an empty line stands outside of the item, so it begins with it. */
function dropEmptyStart(item: JSONContent): JSONContent {
  const [first, second] = item.content ?? []
  const isKept = first?.content?.length || second?.type !== 'paragraph'
  return isKept ? item : dropEmptyStart({ ...item, content: item.content!.slice(1) })
}

/** Formulas, tables and the like stand apart from what is above them in an item, of which they would be another line. */
function partBlocks(item: JSONContent, helpers: MarkdownRendererHelpers): MarkdownRendererHelpers {
  const isOwn = ({ type = '' }: JSONContent) => type !== 'paragraph' && !type.endsWith('List')
  const renderChild = (child: JSONContent, index: number) => {
    const text = helpers.renderChild?.(child, index) ?? helpers.renderChildren([child])
    const above = item.content![index - 1]
    // A list that goes on counting would be more words of the text above it.
    const goesOn = child.type === 'orderedList' && Number(child.attrs?.start) > 1 && !!above?.content?.length
    const isApart = goesOn || (isOwn(child) && (item.type === 'taskItem' || above?.type !== 'paragraph'))
    return isApart ? `${EMPTY_LINE}\n${text}` : text
  }
  return { ...helpers, renderChild }
}

/** Read as other programs do; the framework's own way misplaces the second task within an item, and knows no pictures. */
const NoteOrderedList = OrderedList.extend({
  parseMarkdown: ({ type, ordered, start = 1, items = [] }, { createNode, parseChildren }) =>
    type === 'list' && ordered ? createNode('orderedList', { start }, parseChildren(items)) : [],
  markdownTokenizer: { name: 'orderedList', level: 'block', start: () => -1, tokenize: () => undefined },
  // Makes room for long numbers, as "2024. A year" begins with one.
  renderHTML({ node, HTMLAttributes }) {
    const { length } = `${node.attrs.start}`
    const style = length > 2 ? { style: `padding-inline-start: ${0.6 + 0.62 * length}em` } : {}
    return this.parent!({ node, HTMLAttributes: { ...HTMLAttributes, ...style } })
  },
  addInputRules() {
    return this.parent!().map(
      ({ find, handler }) =>
        new InputRule({
          find,
          handler: (typed) => (beginsList(typed.state, Number(typed.match[1])) ? handler(typed) : null),
        }),
    )
  },
})

/** Whoever types "12. January" means a date: a list begins with 1, or goes on where the one above ends. */
function beginsList({ selection: { $from } }: EditorState, number: number): boolean {
  if (number <= 1 || $from.depth === 0) return number <= 1
  const above = $from.node(-1).children.slice(0, $from.index(-1))
  const list = above.findLast(({ type }) => type.name === 'orderedList')
  return !!list && Number(list.attrs.start) + list.childCount === number
}

/** In an item whose lines stand close together, the framework takes the text below some code or a formula for no paragraph. */
const toParagraphs = (tokens: readonly MarkdownToken[]): MarkdownToken[] =>
  tokens.map((part) => (part.type === 'text' ? { ...part, type: 'paragraph' } : part))

const NoteListItem = ListItem.extend({
  parseMarkdown(token, helpers) {
    return this.parent!({ ...token, tokens: toParagraphs(token.tokens ?? []) }, helpers)
  },
  // An address or a tag at the beginning of a line further to the left would end the list.
  renderMarkdown(given, helpers, context) {
    const node = dropEmptyStart(given)
    const { parentType, index, meta } = context
    const number = Number(meta?.parentAttrs?.start ?? 1) + index
    const indent = ' '.repeat(parentType === 'orderedList' ? `${number}. `.length : 2)
    const renderChildren: typeof helpers.renderChildren = (nodes, separator) =>
      helpers.renderChildren(nodes, separator).replaceAll('\n', `\n${indent}`)
    return this.parent!(node, partBlocks(node, { ...helpers, renderChildren }), context)
  },
})

const { markdownTokenizer } = TaskList.config
/** An empty one at the end of an item has lost the blank behind its box, without which the framework takes it for words. */
const NoteTaskList = TaskList.extend({
  markdownTokenizer: {
    ...markdownTokenizer!,
    tokenize: (source, ...rest) =>
      markdownTokenizer!.tokenize(source.replace(/(?<=[-+*] )\[[ x]\]$/i, '$& '), ...rest),
  },
})

export const NoteTaskItem = TaskItem.extend({
  parseMarkdown(token, helpers) {
    const nested = token.nestedTokens as MarkdownToken[] | undefined
    return this.parent!({ ...token, nestedTokens: nested && toParagraphs(nested) }, helpers)
  },
  renderMarkdown(given, helpers, context) {
    const node = dropEmptyStart(given)
    return this.parent!(node, partBlocks(node, helpers), context)
  },
})

const NoteKit = StarterKit.extend({
  addExtensions() {
    return (this.parent?.() ?? []).map(asNoteFormat)
  },
})

/** All that a note can be made of. */
export const noteNodes: Extensions = [
  NoteKit.configure({
    paragraph: false,
    code: false,
    codeBlock: false,
    link: false,
    listItem: false,
    orderedList: false,
  }),
  Subscript,
  Superscript,
  NoteCode,
  NoteCodeBlock,
  EnhancedLink,
  NoteParagraph,
  EnhancedImage,
  MarkdownTable,
  TableRow,
  TableHeader,
  TableCell,
  NoteListItem,
  NoteOrderedList,
  NoteTaskList,
  NoteTaskItem.configure({ nested: true }),
  BlockMath,
  InlineMath,
  InlineSource,
  SoftBreak,
  SourceBlock,
  YamlFrontMatter,
]

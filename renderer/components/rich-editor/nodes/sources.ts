import { InputRule, Node } from '@tiptap/core'

import { FORMAT_TAG, RAISED_TEXT } from './formats'

/** What the editor can't show as it looks: HTML, comments, places of links. It stands there as source and can be edited. */
export const SourceBlock = Node.create({
  name: 'sourceBlock',
  group: 'block',
  content: 'text*',
  marks: '',
  code: true,
  defining: true,
  parseHTML: () => [{ tag: 'pre[data-type="source"]', preserveWhitespace: 'full' }],
  renderHTML: () => ['pre', { 'data-type': 'source', class: 'source-block' }, 0],
  renderMarkdown: (node) => (node.content ?? []).map(({ text }) => text).join(''),
})

/** A tag, a comment, or a character by its name. Those that must have one are read by the framework. */
const TAG =
  /^(?:<(?:\/?[a-z][\w-]*(?:\s[^<>]*)?\/?|!--[\s\S]*?--)>|&(?!(?:amp|lt|gt|quot);)(?:[a-z][a-z\d]*|#x?[\da-f]+);)/i

/** What leads to a note at the foot, and stands before it there. */
const FOOTNOTE = /^\[\^([^\s[\]]+)\](?!\()/

/** A tag or comment within a line, or the number of a note at the foot. */
export const InlineSource = Node.create({
  name: 'inlineSource',
  group: 'inline',
  inline: true,
  atom: true,
  addAttributes: () => ({ source: { default: '' } }),
  parseHTML: () => [
    { tag: 'span[data-type="source"]', getAttrs: (element) => ({ source: element.textContent }) },
    { tag: 'sup[data-source]', getAttrs: (element) => ({ source: element.dataset.source }) },
  ],
  renderHTML: ({ node }) => {
    const [source, note] = FOOTNOTE.exec(node.attrs.source) ?? []
    return note
      ? ['sup', { 'data-source': source }, note]
      : ['span', { 'data-type': 'source', class: 'inline-source' }, node.attrs.source]
  },
  renderText: ({ node }) => node.attrs.source,
  /** "[^1]" is how people write the number of a note at the foot, and the note itself below. */
  addInputRules() {
    const write = new InputRule({
      find: /\[\^[^\s[\]]+\]$/,
      handler: ({ state: { tr }, range: { from, to }, match: [source] }) =>
        void tr.replaceWith(from, to, this.type.create({ source })),
    })
    return [write]
  },

  markdownTokenizer: {
    name: 'inlineSource',
    level: 'inline',
    start: (source) => source.search(/[<&]|\[\^/),
    tokenize: (source) => {
      const lineEnd = /^<br\s*\/?>(?:[ \t]*\n)?/i.exec(source)?.[0]
      if (lineEnd) return { type: 'br', raw: lineEnd }
      const raw = (TAG.exec(source) ?? FOOTNOTE.exec(source))?.[0]
      // These have marks of their own.
      if (!raw || FORMAT_TAG.test(raw) || RAISED_TEXT.test(source)) return undefined
      return { type: 'inlineSource', raw, text: raw }
    },
  },
  parseMarkdown: (token, { createNode }) => createNode('inlineSource', { source: token.raw }),
  renderMarkdown: ({ attrs }) => attrs?.source ?? '',
})

/** Where a line ends in the file without ending on the page of most programs. */
export const SoftBreak = Node.create({
  name: 'softBreak',
  group: 'inline',
  inline: true,
  selectable: false,
  parseHTML: () => [{ tag: 'br[data-soft]', priority: 60 }],
  renderHTML: () => ['br', { 'data-soft': '' }],
  renderText: () => '\n',
  renderMarkdown: () => '\n',
})

/** The properties of a note, between two lines of "---" at its very top. */
export const YamlFrontMatter = Node.create({
  name: 'yamlFrontMatter',
  group: 'block',
  atom: true,
  addAttributes: () => ({ content: { default: '' } }),
  parseHTML: () => [
    {
      tag: 'div[data-type="yamlFrontMatter"]',
      getAttrs: (element) => ({ content: element.dataset.content ?? element.textContent }),
    },
  ],
  renderHTML: ({ node }) => [
    'div',
    { 'data-type': 'yamlFrontMatter', 'data-content': node.attrs.content },
    node.attrs.content,
  ],
  renderMarkdown: ({ attrs }) => {
    const content: string = attrs?.content ?? ''
    if (!content.trim()) return ''
    return /\n---\s*$/.test(content) ? `---\n${content.trimEnd()}` : `---\n${content}\n---`
  },
})

import { InputRule, Node } from '@tiptap/core'

import { isDisplayedFormula, isFormula } from '@shared/markdown/dollars'

import { goOnBehind } from '../blocks/goOnBehind'
import { insertBlockFormula } from '../formulas/requests'

/** A formula that stands by itself: `$$…$$`. */
export const BlockMath = Node.create({
  name: 'blockMath',
  group: 'block',
  atom: true,
  addAttributes: () => ({ latex: { default: '' } }),
  parseHTML: () => [{ tag: '[data-type="block-math"]' }],
  // Other programs show the text of a copy.
  renderHTML: ({ node, HTMLAttributes }) => [
    'div',
    { ...HTMLAttributes, 'data-type': 'block-math' },
    `$$${node.attrs.latex}$$`,
  ],
  renderText: ({ node }) => `$$${node.attrs.latex}$$`,
  addInputRules() {
    const handler: InputRule['handler'] = ({ state: { selection, tr }, range, match }) => {
      const { $from } = selection
      const formula = this.type.create({ latex: match[1] })
      if ($from.parentOffset < $from.parent.content.size) {
        // What stood there before goes on below.
        tr.delete(range.from, range.to).insert($from.before(), formula)
        return
      }
      const behind = tr.doc.content.size - $from.after()
      tr.replaceWith($from.before(), $from.after(), formula)
      goOnBehind(tr, tr.doc.content.size - behind, true)
    }
    return [new InputRule({ find: /^\$\$((?:\\.|[^$\\])+)\$\$$/, handler })]
  },
  addKeyboardShortcuts: () => ({
    // Most write the formula below, as they do with code.
    Enter: ({ editor }) => {
      const { $from, empty } = editor.state.selection
      if (!empty || $from.parent.type.name !== 'paragraph' || $from.parent.textContent !== '$$') return false
      editor.commands.deleteRange({ from: $from.start(), to: $from.end() })
      insertBlockFormula(editor)
      return true
    },
  }),

  markdownTokenizer: {
    name: 'blockMath',
    level: 'block',
    // Within the paragraph: all the rest of a long note would be searched at each.
    start: (source) => source.split('\n\n', 1)[0]!.search(/\n {0,3}\$\$[^$]/),
    tokenize: (source) => {
      const match = /^ {0,3}\$\$((?:\\[^]|[^$\\])+)\$\$[ \t]*(?:\n|$)/.exec(source)
      return match && isDisplayedFormula('', match[1]!)
        ? { type: 'blockMath', raw: match[0], text: match[1]! }
        : undefined
    },
  },
  parseMarkdown: (token, { createNode }) => createNode('blockMath', { latex: (token.text ?? '').trim() }),
  renderMarkdown: ({ attrs }) => `$$\n${attrs?.latex}\n$$`,
})

/** A formula within a line: `$…$`, or `$$…$$` if it is drawn on one of its own. A price is none: "$5 and $6". */
export const InlineMath = Node.create({
  name: 'inlineMath',
  group: 'inline',
  inline: true,
  atom: true,
  addAttributes: () => ({ latex: { default: '' }, isDisplayed: { default: false } }),
  parseHTML: () => [{ tag: 'span[data-type="inline-math"]' }],
  renderHTML: ({ node, HTMLAttributes }) => [
    'span',
    { ...HTMLAttributes, 'data-type': 'inline-math' },
    writeInline(node.attrs),
  ],
  renderText: ({ node }) => writeInline(node.attrs),
  addInputRules() {
    const handler: InputRule['handler'] = ({ state, range, match }) => {
      if (!isFormula(match[1]!, match[2]!, '')) return
      const start = range.from + match[1]!.length
      state.tr.replaceWith(start, range.to, this.type.create({ latex: match[2] }))
    }
    return [new InputRule({ find: /(^|[^$])\$(?!\s)((?:\\.|[^$\\\n])*(?:\\\S|[^$\\\s]))\$$/, handler })]
  },

  markdownTokenizer: {
    name: 'inlineMath',
    level: 'inline',
    start: (source) => source.indexOf('$'),
    tokenize: (source, tokens) => {
      const displayed = /^\$\$((?:\\[^]|[^$\\])+)\$\$(?!\$)/.exec(source)
      const before = tokens.at(-1)?.raw ?? ''
      if (displayed && isDisplayedFormula(before, displayed[1]!)) {
        return { type: 'inlineMath', raw: displayed[0], text: displayed[1]!, isDisplayed: true }
      }
      const match = /^\$((?:\\[^]|[^$\\])+)\$(?!\$)/.exec(source)
      // The last one of several begins nothing.
      if (!match || /(?<!\\)\$$/.test(before)) return undefined
      const [raw, text = ''] = match
      const isRead = isFormula(before, text, source.slice(raw.length, raw.length + 2))
      return isRead ? { type: 'inlineMath', raw, text } : undefined
    },
  },
  parseMarkdown: ({ text = '', isDisplayed = false }, { createNode }) =>
    createNode('inlineMath', { latex: isDisplayed ? text.trim() : text, isDisplayed }),
  renderMarkdown: ({ attrs }) => writeInline(attrs),
})

const writeInline = ({ latex, isDisplayed }: Record<string, unknown> = {}): string =>
  isDisplayed ? `$$${String(latex)}$$` : `$${String(latex)}$`

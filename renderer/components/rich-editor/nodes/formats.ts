import { CJK } from '@shared/markdown/remarkCjk'
import { type AnyExtension, type JSONContent, Mark, markInputRule } from '@tiptap/core'

interface Format {
  /** What is typed around the text. */
  signs: string[]
  /** Says the same where the signs can't. */
  tag: string
  /** The parser's word for it. */
  token: string
}

const FORMATS: Readonly<Record<string, Format>> = {
  bold: { signs: ['**', '__'], tag: 'strong', token: 'strong' },
  italic: { signs: ['*', '_'], tag: 'em', token: 'em' },
  strike: { signs: ['~~'], tag: 's', token: 'del' },
}

/** Tags that are read as formats. */
export const FORMAT_TAG = /^<\/?(?:u|strong|em|s)>$/i

/** Bold, italic and struck text as people type it, and as files can hold it. */
export function asNoteFormat(extension: AnyExtension): AnyExtension {
  const format = FORMATS[extension.name]
  if (!(extension instanceof Mark) || !format) return extension
  const { signs, tag, token } = format
  const tagged = new RegExp(`^<${tag}>([^]+?)</${tag}>`, 'i')
  return extension.extend({
    addInputRules() {
      return signs.map((sign) => markInputRule({ find: findTyped(sign), type: this.type }))
    },
    // Pasted text has been read as Markdown.
    addPasteRules: () => [],
    markdownTokenizer: {
      name: token,
      level: 'inline',
      start: (source) => source.toLowerCase().indexOf(`<${tag}>`),
      tokenize(source, _, lexer) {
        const [raw, text] = tagged.exec(source) ?? []
        return raw && text ? { type: token, raw, text, tokens: lexer.inlineTokens(text) } : undefined
      },
    },
    renderMarkdown(node, helpers, context) {
      if (!node.attrs?.['isTagged']) return this.parent!(node, helpers, context)
      return `<${tag}>${helpers.renderChildren(node)}</${tag}>`
    },
  })
}

/** A blank inside the signs means that they are none, as in "2 * 3 * 4". */
function findTyped(sign: string): RegExp {
  const letter = sign[0]!
  const signs = sign.replaceAll('*', '\\*')
  // One asterisk between Chinese letters may multiply.
  const before = sign.length > 1 ? `^|\\s|${CJK.source}` : '^|\\s'
  return new RegExp(`(?<=${before})(${signs}(?![\\s${letter}])([^${letter}]*[^${letter}\\s])${signs})$`, 'u')
}

const isWord = (letter = ''): boolean => /[\p{L}\p{N}]/u.test(letter)

/** Whether signs that stand between these two letters would be signs of the text. Blanks at the ends are written outside. */
const isUnclear = (outside = '', inside = ''): boolean =>
  isWord(outside) && !isWord(inside) && !/\s/.test(inside)

/** Has formats written as tags where their signs would stay in the text, as in "**Name:**Ann". */
export function tagFormats(siblings: readonly JSONContent[]): readonly JSONContent[] {
  const tagged = [...siblings]
  for (const type of Object.keys(FORMATS)) {
    const isFormatted = (node?: JSONContent) => node?.marks?.some((mark) => mark.type === type) === true
    for (let start = 0; start < siblings.length; start++) {
      if (!isFormatted(siblings[start])) continue
      let end = start + 1
      while (isFormatted(siblings[end])) end++
      const [before, first] = [lastOf(siblings[start - 1]), firstOf(siblings[start])]
      const [last, after] = [lastOf(siblings[end - 1]), firstOf(siblings[end])]
      const isRead = type !== 'strike' && CJK.test([before, first, last, after].join(''))
      if (!isRead && (isUnclear(before, first) || isUnclear(after, last))) {
        for (let at = start; at < end; at++) tagged[at] = tagMark(tagged[at]!, type)
      }
      start = end
    }
  }
  return tagged
}

const tagMark = (node: JSONContent, type: string): JSONContent => ({
  ...node,
  marks: node.marks?.map((mark) => (mark.type === type ? { ...mark, attrs: { isTagged: true } } : mark)),
})

/** Code, links and whatever isn't text have signs of their own around them. */
const textOf = ({ text, marks = [] }: JSONContent = {}): string =>
  marks.some(({ type }) => type === 'code' || type === 'enhancedLink') ? '' : (text ?? '')
const firstOf = (node?: JSONContent) => textOf(node)[0]
const lastOf = (node?: JSONContent) => textOf(node).at(-1)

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

/** "CO<sub>2</sub>" and "10<sup>6</sup>": there are only tags for them. Other formats may be tags within. */
export const RAISED_TEXT = /^<(su[bp])>((?:[^<>]|<\/?(?:u|strong|em|s|su[bp])>)+?)<\/\1>/i

const asRaised = (name: string, tag: string) =>
  Mark.create({
    name,
    // Nothing else would end it.
    inclusive: false,
    parseHTML: () => [{ tag: `${tag}:not([data-source])` }],
    renderHTML: () => [tag, 0],
    markdownTokenizer: {
      name,
      level: 'inline',
      start: (source) => source.toLowerCase().indexOf(`<${tag}>`),
      tokenize(source, _, lexer) {
        const [raw, found, text] = RAISED_TEXT.exec(source) ?? []
        if (!raw || !text || found?.toLowerCase() !== tag) return undefined
        return { type: name, raw, text, tokens: lexer.inlineTokens(text) }
      },
    },
    parseMarkdown: ({ tokens = [] }, { applyMark, parseInline }) => applyMark(name, parseInline(tokens)),
    renderMarkdown: (node, { renderChildren }) => `<${tag}>${renderChildren(node)}</${tag}>`,
  })

export const Subscript = asRaised('subscript', 'sub')
export const Superscript = asRaised('superscript', 'sup')

/** A blank inside the signs means that they are none, as in "2 * 3 * 4". */
function findTyped(sign: string): RegExp {
  const letter = sign[0]!
  const signs = sign.replaceAll('*', '\\*')
  // A word may follow another closely, as in "l'**énergie**". One asterisk between Chinese letters may multiply.
  const before = String.raw`^|\s|\p{L}['’]${sign.length > 1 ? `|[(«“]|${CJK.source}` : ''}`
  // Lines to write on, as in "Date: __/__/____", are none.
  const gapEnds = letter === '_' ? String.raw`)\]}»”,.;:?!%°=/|<>+-` : ''
  return new RegExp(
    `(?<=${before})(${signs}(?![\\s${letter}${gapEnds}])([^${letter}]*[^${letter}\\s])${signs})$`,
    'u',
  )
}

const isWord = (letter = ''): boolean => /[\p{L}\p{N}]/u.test(letter)

/** Whether signs that stand between these two letters would be signs of the text. Blanks at the ends are written outside. */
const isUnclear = (outside = '', inside = ''): boolean =>
  isWord(outside) && !isWord(inside) && !/\s/.test(inside)

/**
 * Says how formats and links must be written: as tags where their signs would stay in the text, as in "**Name:**Ann", and
 * with their address beside them where some of it is bold.
 */
export function markFormats(siblings: readonly JSONContent[], hasTags: boolean): readonly JSONContent[] {
  const marked = [...siblings]
  const mark = (from: number, to: number, type: string, attrs: object) => {
    for (let at = from; at < to; at++) marked[at] = addToMark(marked[at]!, type, attrs)
  }
  for (const [start, end] of findRuns(siblings, LINK)) {
    const isFormatted = siblings.slice(start, end).some(({ marks = [] }) => marks.length > 1)
    if (isFormatted) mark(start, end, LINK, { isNamed: true })
  }
  for (const type of Object.keys(FORMATS)) {
    for (const [start, end] of findRuns(siblings, type)) {
      const [before, first] = findBorder(siblings[start - 1], siblings[start])
      const [last, after] = findBorder(siblings[end - 1], siblings[end])
      const isRead = type !== 'strike' && CJK.test([before, first, last, after].join(''))
      const isSeen = isUnclear(before, first) || isUnclear(after, last)
      if (hasTags || (isSeen && !isRead)) mark(start, end, type, { isTagged: true })
    }
  }
  return nestFormats(marked)
}

/** The framework ends all formats before these in any case, but the outermost first when they have them, too. */
const ENDS_FORMATS = new Set(['hardBreak', 'inlineMath', 'inlineSource'])

type MarkOfText = NonNullable<JSONContent['marks']>[number]

/**
 * Formats in the order in which they begin, the outermost first: the framework closes them by it. It looks no further than to
 * the next node, so what goes on behind the end of a format around it begins anew there. So does what ends within a link:
 * two links would be left of it.
 */
function nestFormats(siblings: readonly JSONContent[]): readonly JSONContent[] {
  const linkEnds = new Map(findRuns(siblings, LINK))
  let open: { mark: MarkOfText; since: number; begunAt?: number }[] = []
  return siblings.map((node, at) => {
    if (!node.marks || ENDS_FORMATS.has(node.type!)) {
      open = []
      return { ...node, marks: undefined }
    }
    const linkEnd = linkEnds.get(at)
    const covered = siblings.slice(at, linkEnd ?? at + 1)
    const ended = open.findIndex(({ mark }) => !covered.every((each) => hasMark(each, mark)))
    const kept = ended === -1 ? open : open.slice(0, ended)
    const begun = node.marks
      .filter((mark) => !kept.some((each) => isSameMark(each.mark, mark)))
      .map((mark) => {
        const before = open.find((each) => isSameMark(each.mark, mark))
        // The framework itself sees to what has begun just before.
        const isAnew = before && (linkEnd !== undefined || before.since < at - 1)
        return { mark, since: at, begunAt: isAnew ? at : undefined }
      })
    const goesOn = ({ mark }: { mark: MarkOfText }) => hasMark(siblings[at + 1], mark)
    open = [...kept, ...begun.filter(goesOn), ...begun.filter((each) => !goesOn(each))]
    return {
      ...node,
      marks: open.map(({ mark, begunAt }) =>
        begunAt === undefined ? mark : { ...mark, attrs: { ...mark.attrs, begunAt } },
      ),
    }
  })
}

const isSameMark = (a: MarkOfText, b: MarkOfText): boolean => JSON.stringify(a) === JSON.stringify(b)
const hasMark = (node: JSONContent | undefined, wanted: MarkOfText): boolean =>
  node?.marks?.some((mark) => isSameMark(mark, wanted)) === true

/** Where neighbours have the same mark: the first of them, and the next one that hasn't. */
function* findRuns(nodes: readonly JSONContent[], type: string): Generator<[start: number, end: number]> {
  const find = (node?: JSONContent) => findMark(node, type)
  for (let start = 0, end = 1; start < nodes.length; start = end, end += 1) {
    if (!find(nodes[start])) continue
    while (find(nodes[end]) === find(nodes[start])) end += 1
    yield [start, end]
  }
}

const LINK = 'enhancedLink'

const addToMark = (node: JSONContent, type: string, attrs: object): JSONContent => ({
  ...node,
  marks: node.marks?.map((mark) =>
    mark.type === type ? { ...mark, attrs: { ...mark.attrs, ...attrs } } : mark,
  ),
})

/** The letters on both sides; nothing where code, a picture or the brackets of a link stand there. */
function findBorder(
  left: JSONContent = {},
  right: JSONContent = {},
): [string | undefined, string | undefined] {
  const [from, to] = [findMark(left, LINK), findMark(right, LINK)]
  const textOf = (node: JSONContent, link: unknown) =>
    findMark(node, 'code') || (link && from !== to) ? '' : (node.text ?? '')
  return [textOf(left, from).at(-1), textOf(right, to)[0]]
}

/** The same for all that is in one link. */
function findMark(node: JSONContent | undefined, type: string): unknown {
  const mark = node?.marks?.find((each) => each.type === type)
  return mark && (mark.attrs?.['href'] ?? true)
}

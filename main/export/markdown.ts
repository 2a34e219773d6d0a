import type { Element, Root as Page } from 'hast'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize, { defaultSchema, type Options as Schema } from 'rehype-sanitize'
import rehypeStringify from 'rehype-stringify'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'

import type { Drawing } from '../../shared/ipc/export.ts'
import { joinFigures } from '../../shared/markdown/figures.ts'
import { PLAIN_FOOTNOTES } from '../../shared/markdown/footnotes.ts'
import { readMarkdown } from '../../shared/markdown/readMarkdown.ts'
import { typeset, type Typesetting } from '../../shared/markdown/typeset.ts'
import { showDrawings } from './drawings.ts'

const { href, src } = defaultSchema.protocols!
/** HTML in a text shows, as far as it only shows something; pictures may lie on this computer. */
const schema: Schema = {
  ...defaultSchema,
  // The names of notes have their own; nothing in a document could take them for something else.
  clobberPrefix: '',
  tagNames: [...(defaultSchema.tagNames ?? []), 'u', 'mark'],
  attributes: {
    ...defaultSchema.attributes,
    code: [['className', /^language-./, 'math-inline', 'math-display']],
  },
  protocols: {
    ...defaultSchema.protocols,
    href: [...(href ?? []), 'file'],
    src: [...(src ?? []), 'file', 'data'],
  },
}
const renderer = (output: FormulaOutput) =>
  unified()
    .use(remarkRehype, { allowDangerousHtml: true, ...PLAIN_FOOTNOTES })
    .use(rehypeRaw)
    .use(rehypeSanitize, schema)
    .use(() => (page: Page) => typesetFormulas(page, output))
    .use(() => (page: Page) => turnBlocks(page))
    .use(rehypeStringify, { allowDangerousHtml: true })

type FormulaOutput = Typesetting['output']

export function renderMarkdown(
  markdown: string,
  formulas: FormulaOutput = 'mathml',
  drawings?: readonly Drawing[],
): string {
  const writer = renderer(formulas)
  return writer.stringify(writer.runSync(joinFigures(showDrawings(readMarkdown(markdown), drawings))))
}

const TURNED = new Set(['ul', 'ol', 'table', 'blockquote'])

/** Their signs, lines and columns go the way of the text in them. */
function turnBlocks(parent: Page | Element): void {
  for (const child of parent.children) {
    if (child.type !== 'element') continue
    if (TURNED.has(child.tagName)) child.properties['dir'] = 'auto'
    turnBlocks(child)
  }
}

// ---- formulas -------------------------------------------------------------------------------------------

/** What is printed runs no scripts. */
function typesetFormulas(parent: Page | Element, output: FormulaOutput): void {
  for (const [index, child] of parent.children.entries()) {
    if (child.type !== 'element') continue
    const code = child.tagName === 'pre' ? child.children[0] : child
    const kind = code?.type === 'element' ? String(code.properties['className']) : ''
    const formula = kind.startsWith('language-math,')
      ? typeset(toText(code as Element), { displayMode: kind.endsWith('math-display'), output })
      : undefined
    // What is no formula shows as it was written.
    if (formula) parent.children[index] = { type: 'raw', value: formula }
    else typesetFormulas(child, output)
  }
}

const toText = ({ children: [text] }: Element): string => (text?.type === 'text' ? text.value : '')

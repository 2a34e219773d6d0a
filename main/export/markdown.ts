import type { Element, Root as Page } from 'hast'
import katex from 'katex'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize, { defaultSchema, type Options as Schema } from 'rehype-sanitize'
import rehypeStringify from 'rehype-stringify'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'

import { readMarkdown } from '../../shared/markdown/readMarkdown.ts'

const { href, src } = defaultSchema.protocols!
/** HTML in a text shows, as far as it only shows something; pictures may lie on this computer. */
const schema: Schema = {
  ...defaultSchema,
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
const renderer = unified()
  .use(remarkRehype, { allowDangerousHtml: true })
  .use(rehypeRaw)
  .use(rehypeSanitize, schema)
  .use(() => (page: Page) => typesetFormulas(page))
  .use(() => (page: Page) => turnBlocks(page))
  .use(rehypeStringify, { allowDangerousHtml: true })

export const renderMarkdown = (markdown: string): string =>
  renderer.stringify(renderer.runSync(readMarkdown(markdown)))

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

/** As MathML, since what is printed runs no scripts and loads no fonts. */
function typesetFormulas(parent: Page | Element): void {
  for (const [index, child] of parent.children.entries()) {
    if (child.type !== 'element') continue
    const code = child.tagName === 'pre' ? child.children[0] : child
    const kind = code?.type === 'element' ? String(code.properties['className']) : ''
    const formula = kind.startsWith('language-math,')
      ? typeset(toText(code as Element), kind.endsWith('math-display'))
      : undefined
    if (formula) parent.children[index] = { type: 'raw', value: formula }
    else typesetFormulas(child)
  }
}

const toText = ({ children: [text] }: Element): string => (text?.type === 'text' ? text.value : '')

function typeset(tex: string, displayMode: boolean): string | undefined {
  try {
    const limits = { strict: 'ignore', trust: false, maxSize: 50, maxExpand: 1000 } as const
    return katex.renderToString(tex, { ...limits, displayMode, output: 'mathml' })
  } catch {
    return undefined // What is no formula shows as it was written.
  }
}

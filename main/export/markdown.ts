import type { Element, Root as Page } from 'hast'
import katex from 'katex'
import type { Nodes, Root } from 'mdast'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize, { defaultSchema } from 'rehype-sanitize'
import rehypeStringify from 'rehype-stringify'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'

import { remarkGfm } from '../../shared/markdown/remarkGfm.ts'
import { remarkPlainDollars } from '../../shared/markdown/remarkPlainDollars.ts'

const parser = unified().use(remarkParse).use(remarkGfm).use(remarkMath).use(remarkPlainDollars)

const { href, src } = defaultSchema.protocols!
/** HTML in a text shows, as far as it only shows something; pictures may lie on this computer. */
const schema = {
  ...defaultSchema,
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

export const parseMarkdown = (markdown: string): Root => parser.parse(markdown)

export function renderMarkdown(markdown: string): string {
  const tree = parseMarkdown(markdown)
  markDisplayed(tree, markdown)
  return renderer.stringify(renderer.runSync(tree))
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

const DISPLAYED = 'language-math-display'

/** A formula between two dollars stands in a line of its own, also when the text goes on around it. */
function markDisplayed(node: Nodes, markdown: string): void {
  if (node.type === 'inlineMath' && markdown.startsWith('$$', node.position!.start.offset)) {
    node.data = { ...node.data, hProperties: { className: [DISPLAYED] } }
  }
  if ('children' in node) for (const child of node.children) markDisplayed(child, markdown)
}

/** As MathML, since what is printed runs no scripts and loads no fonts. */
function typesetFormulas(parent: Page | Element): void {
  for (const [index, child] of parent.children.entries()) {
    if (child.type !== 'element') continue
    const code = child.tagName === 'pre' ? child.children[0] : child
    const kind = code?.type === 'element' && String(code.properties['className'])
    const formula =
      kind === 'language-math' || kind === DISPLAYED
        ? typeset(toText(code as Element), code !== child || kind === DISPLAYED)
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

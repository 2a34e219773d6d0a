import type { Root } from 'mdast'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize, { defaultSchema } from 'rehype-sanitize'
import rehypeStringify from 'rehype-stringify'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'

const parser = unified().use(remarkParse).use(remarkGfm)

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
  .use(rehypeStringify)

export const parseMarkdown = (markdown: string): Root => parser.parse(markdown)

export const renderMarkdown = (markdown: string): string =>
  renderer.stringify(renderer.runSync(parseMarkdown(markdown)))

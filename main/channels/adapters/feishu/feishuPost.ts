import { z } from 'zod'

const text = z.string().catch('')

const ElementSchema = z.object({ tag: text, text, href: text, image_key: text, language: text }).catch({
  tag: '',
  text: '',
  href: '',
  image_key: '',
  language: '',
})
const PostSchema = z.object({ title: text, content: z.array(z.array(ElementSchema)) })

/** A message with formatting, or with pictures between its words: what it says, and the keys of its pictures. */
export function readPost(given: Record<string, unknown>): { text: string; imageKeys: string[] } | undefined {
  // It may come once for each language.
  const candidates = [given, ...Object.values(given)]
  const post = candidates.map((candidate) => PostSchema.safeParse(candidate).data).find(Boolean)
  if (!post) return undefined
  const { title, content } = post
  const lines = content.map((paragraph) => paragraph.map(describe).join(''))
  return {
    text: [title, ...lines].join('\n').trim(),
    imageKeys: content.flat().flatMap(({ tag, image_key }) => (tag === 'img' && image_key ? image_key : [])),
  }
}

function describe({ tag, text: said, href, language }: z.infer<typeof ElementSchema>): string {
  if (tag === 'a' && href) return said && said !== href ? `[${said}](${href})` : href
  if (tag === 'code_block') return `\n\`\`\`${language.toLowerCase()}\n${said.trimEnd()}\n\`\`\`\n`
  return tag === 'at' ? '' : said
}

import { Image } from '@tiptap/extension-image'

import { writeLink } from './EnhancedLink'

export const EnhancedImage = Image.extend({
  renderMarkdown: ({ attrs, marks }) => {
    const alt = String(attrs?.alt ?? '').replaceAll(/[[\]\\]/g, '\\$&')
    const image = `!${writeLink(alt, { href: attrs?.src, title: attrs?.title })}`
    const link = marks?.find(({ type }) => type === 'enhancedLink')
    return link ? writeLink(image, link.attrs) : image
  },
}).configure({ inline: true, allowBase64: true })

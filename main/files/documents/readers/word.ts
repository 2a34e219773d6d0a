import mammoth from 'mammoth'
import WordExtractor from 'word-extractor'

import { htmlToMarkdown } from '../../../core/htmlToMarkdown.ts'

export async function readWord(bytes: Uint8Array): Promise<string> {
  const withoutPictures = mammoth.images.imgElement(() => Promise.resolve({ src: '' }))
  const { value } = await mammoth.convertToHtml(
    { buffer: Buffer.from(bytes) },
    { convertImage: withoutPictures },
  )
  return htmlToMarkdown(value.replace(/<img[^>]*>/g, ''))
}

/** The format before 2007. */
export async function readOldWord(bytes: Uint8Array): Promise<string> {
  return (await new WordExtractor().extract(Buffer.from(bytes))).getBody()
}

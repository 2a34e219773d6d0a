import mammoth from 'mammoth'
import WordExtractor from 'word-extractor'

import { htmlToMarkdown } from '../../../core/htmlToMarkdown.ts'
import { mendWord } from './wordFormulas.ts'

export async function readWord(bytes: Uint8Array): Promise<string> {
  const withoutPictures = mammoth.images.imgElement(() => Promise.resolve({ src: '' }))
  const { bytes: mended, fillIn } = await mendWord(bytes)
  const { value } = await mammoth.convertToHtml(
    { buffer: Buffer.from(mended) },
    { convertImage: withoutPictures },
  )
  return fillIn(htmlToMarkdown(value.replace(/<img[^>]*>/g, '')))
}

/** The format before 2007. */
export async function readOldWord(bytes: Uint8Array): Promise<string> {
  return (await new WordExtractor().extract(Buffer.from(bytes))).getBody()
}

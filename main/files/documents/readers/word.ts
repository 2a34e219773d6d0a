import mammoth from 'mammoth'
import WordExtractor from 'word-extractor'

import { htmlToMarkdown } from '../../../core/htmlToMarkdown.ts'
import { readOldVietnamese } from './oldVietnamese.ts'
import { mendWord } from './wordFormulas.ts'
import { writeNumbers } from './wordNumbers.ts'

export async function readWord(bytes: Uint8Array): Promise<string> {
  const withoutPictures = mammoth.images.imgElement(() => Promise.resolve({ src: '' }))
  const { bytes: mended, fillIn } = await mendWord(bytes)
  const { value } = await mammoth.convertToHtml(
    { buffer: Buffer.from(mended) },
    { convertImage: withoutPictures, styleMap: ["br[type='page'] => br"] },
  )
  const html = readOldVietnamese(value)
    .replace(/<img[^>]*>/g, '')
    .replace(INDENT, (blanks) => BLANK.repeat(blanks.length))
  return fillIn(writeNumbers(markNotes(htmlToMarkdown(html)))).replaceAll(BLANK, ' ')
}

/** Programs in a document mean something else without it; HTML leaves it out. */
const INDENT = /(?<=<p>|<br \/>)(?:\t| {2})[ \t]*(?=[^\s<])/g
/** A sign that no font has. */
const BLANK = '\uF8F6'

const NOTE_LINK = /(?:\\\[)?\[\[(\d+)\]\]\(#(?:foot|end)note-\d+\)(?:\\\])?/g
const WAY_BACK = /\[↑\]\(#(?:foot|end)note-ref-\d+\)\s*$/

/** They come as links to the items of a last list, which lead back. In our own files brackets stand around the links. */
function markNotes(markdown: string): string {
  const items = markdown.replace(NOTE_LINK, '[^$1]').split(/^(?=\d+\. )/m)
  const marked = items.map((item) =>
    WAY_BACK.test(item) ? `${item.replace(WAY_BACK, '').trimEnd()}\n`.replace(/^(\d+)\. +/, '[^$1]: ') : item,
  )
  return marked.join('').trimEnd()
}

/** The format before 2007. */
export async function readOldWord(bytes: Uint8Array): Promise<string> {
  const document = await new WordExtractor().extract(Buffer.from(bytes))
  const text = [
    document.getHeaders({ includeFooters: false }),
    document.getBody(),
    document.getTextboxes({ includeHeadersAndFooters: false }),
    document.getFootnotes(),
    document.getEndnotes(),
    document.getFooters(),
  ]
    .map((part) => part.trim())
    .filter(Boolean)
    .join('\n\n')
    .replaceAll(MAY_BREAK, '\u00AD')
    .replaceAll('\u001E', '-')
  return readOldVietnamese(text).replaceAll('\u00AD', '')
}

/** What the extractor makes of a place where a word may be broken: "Verundefinedtrag". */
const MAY_BREAK = /(?<=\p{L})undefined(?=[\p{L}\u00A8-\u00BE])/gu

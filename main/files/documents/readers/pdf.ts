import { createRequire } from 'node:module'
import path from 'node:path'

import { extractText, getDocumentProxy } from 'unpdf'

/**
 * Without these tables Chinese, Japanese and Korean pages whose fonts aren't in the file read as empty ones. The reader
 * takes no folder that ends otherwise, also on Windows.
 */
const CMAPS = `${path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))}/cmaps/`

/** Page after page. Empty where the pages are pictures. */
export async function readPdf(bytes: Uint8Array): Promise<string> {
  const pdf = await getDocumentProxy(bytes, { cMapUrl: CMAPS, cMapPacked: true, verbosity: 0 })
  const { text: pages } = await extractText(pdf, { mergePages: false }).finally(() =>
    pdf.loadingTask.destroy(),
  )
  const text = pages.map(mendArabic).join('\n\n').trim()
  const letters = text.replace(/\s/g, '').length
  // A scan may still have its page numbers as text.
  return pages.length > 1 && letters < 2 * pages.length ? '' : text
}

/** The shapes that letters take beside each other; only printing programs write them. */
const SHAPES = /[\uFB50-\uFDFF\uFE70-\uFEFC]/
const LEFT_TO_RIGHT = /[\dA-Za-z\u00C0-\u024F][^\u0590-\u08FF\uFB1D-\uFEFC]*[\dA-Za-z\u00C0-\u024F]/g

/** Some programs print Arabic as it looks from the left, letter by letter: no search would find it. */
export function mendArabic(text: string): string {
  if (!SHAPES.test(text)) return text
  return text
    .split('\n')
    .map((line) =>
      SHAPES.test(line) ? reverse(line).replace(LEFT_TO_RIGHT, reverse).normalize('NFKC') : line,
    )
    .join('\n')
}

const graphemes = new Intl.Segmenter('ar', { granularity: 'grapheme' })
const reverse = (text: string) =>
  Array.from(graphemes.segment(text), ({ segment }) => segment)
    .toReversed()
    .join('')

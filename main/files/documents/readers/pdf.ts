import { createRequire } from 'node:module'
import path from 'node:path'

import { toListSigns } from '../../../../shared/utils/listSigns.ts'
import { getDocumentProxy } from 'unpdf'

import { putLettersInPlace } from './printedLetters.ts'
import { joinLines } from './printedLines.ts'
import { unwrap } from './wrappedLines.ts'
import { findParts, readPieces } from './writtenWords.ts'

/**
 * Without these tables Chinese, Japanese and Korean pages whose fonts aren't in the file read as empty ones. The reader
 * takes no folder that ends otherwise, also on Windows.
 */
const CMAPS = `${path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))}/cmaps/`

/** Page after page. Empty where the pages are pictures. */
export async function readPdf(bytes: Uint8Array): Promise<string> {
  const pdf = await getDocumentProxy(bytes, { cMapUrl: CMAPS, cMapPacked: true, verbosity: 0 })
  const pages: string[] = []
  let parts: Promise<ReturnType<typeof findParts>> | undefined
  const getParts = () => (parts ??= pdf.getData().then((data) => findParts(Buffer.from(data))))
  try {
    for (let number = 1; number <= pdf.numPages; number += 1) {
      const page = await pdf.getPage(number)
      const [left = 0, , right = 0] = page.view
      const { pieces: items, groups } = await readPieces(page, getParts)
      const pieces = await putLettersInPlace(items, page, groups)
      const printed = joinLines(
        pieces.map((piece) => ({ ...piece, str: toLetters(piece.str) })),
        left + right,
      )
      const added = await readAnnotations(page)
      pages.push([unwrap(joinWords(printed)), ...added].filter(Boolean).join('\n'))
    }
  } finally {
    await pdf.loadingTask.destroy()
  }
  const text = pages.join('\n\n').trim()
  const letters = text.replace(/\s/g, '').length
  // A scan may still have its page numbers as text.
  return pages.length > 1 && letters < 2 * pages.length ? '' : text
}

const RADICALS = '⺎⺒⺓⺟⺠⻄⻅⻆⻉⻋⻑⻓⻔⻘⻙⻚⻛⻜⻝⻢⻣⻤⻥⻦⻧⻨⻩⻪⻫⻬⻭⻮⻯⻰⻱⻲⻳'
const LETTERS = '兀巳幺母民西见角贝车長长门青韦页风飞食马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟'

/** Browsers put Chinese letters into a PDF as radicals that look the same: no search finds 園長 as `園⻑`. */
export const toLetters = (text: string): string =>
  toListSigns(text)
    .replaceAll(/[\u2E80-\u2EF3]/g, (radical) => LETTERS[RADICALS.indexOf(radical)] ?? radical)
    // Only of these Unicode itself knows it.
    .replaceAll(/[\u2F00-\u2FD5]/g, (radical) => radical.normalize('NFKC'))

type Page = Awaited<ReturnType<Awaited<ReturnType<typeof getDocumentProxy>>['getPage']>>

/** Of what the reader tells of fields and notes. */
interface Annotation {
  subtype: string
  fieldName?: string
  /** What people see of the name. */
  alternativeText?: string
  /** Of a choice a list of the values that programs get. */
  fieldValue?: string | string[] | null
  options?: { exportValue: string; displayValue: string }[]
  password?: boolean
  textContent?: string[]
}

/** What was filled into a form, or written onto the page; neither belongs to its text. */
async function readAnnotations(page: Page): Promise<Set<string>> {
  const annotations: Annotation[] = await page.getAnnotations()
  // Each button of a group tells the choice of all.
  return new Set(
    annotations.map((annotation) => {
      if (annotation.subtype === 'FreeText') return annotation.textContent?.join('\n') ?? ''
      return annotation.subtype === 'Widget' ? describeField(annotation) : ''
    }),
  )
}

function describeField({
  fieldName,
  alternativeText,
  fieldValue,
  options = [],
  password,
}: Annotation): string {
  const values = [fieldValue ?? []]
    .flat()
    .map((value) => options.find(({ exportValue }) => exportValue === value)?.displayValue ?? value)
    .filter((value) => value && value !== 'Off')
  if (password || values.length === 0) return ''
  return `${alternativeText || fieldName || ''}: ${values.join(', ')}`.replace(/^: /, '')
}

/** A word that goes on in the next line. "Vor- und Nachname" are two. Looked for from its beginning alone: a long Chinese line is one. */
const BROKEN =
  /(?<![\p{L}\p{M}])([\p{L}\p{M}]+)[-\u2010\u00AD]([\n\v])(?!(?:and|or|und|oder|et|ou|y|o|e)\b)([\p{L}\p{M}]+)(\S*)([ \n\v]?)/gu

/** Printed lines break words, and no search would find the halves. */
export const joinWords = (text: string): string =>
  text.replace(BROKEN, (_, start: string, lineEnd: string, end: string, rest: string, blank: string) => {
    const hasHyphen = /^\p{Lu}/u.test(end) || text.includes(`${start}-${end}`)
    return `${start}${hasHyphen ? '-' : ''}${end}${rest}${blank === '\n' ? blank : lineEnd}`
  })

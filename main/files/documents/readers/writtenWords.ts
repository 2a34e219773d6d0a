import { inflateSync } from 'node:zlib'

import type { getDocumentProxy } from 'unpdf'

type Page = Awaited<ReturnType<Awaited<ReturnType<typeof getDocumentProxy>>['getPage']>>
type Item = Awaited<ReturnType<Page['getTextContent']>>['items'][number]
type Piece = Extract<Item, { str: string }>

/** From Arabia to Cambodia letters take other shapes and places beside each other. */
const SHAPED = /[\u0900-\u0DFF\u0600-\u06FF\u0E00-\u109F\u1780-\u17FF]/

/** Of the height of the letters. The reader sees blanks where a vowel stands above its letter. */
const NO_BLANK = 0.05

const leftOf = ({ transform }: Piece): number => transform[4] as number
const sizeOf = ({ transform }: Piece): number => Math.hypot(transform[2] as number, transform[3] as number)
const isPiece = (item: Item): item is Piece => 'str' in item

/**
 * The pieces of text on a page. Fonts for Hindi, Bengali, Tamil or Thai have shapes that are no letters, so programs write into the
 * file what each group of them says, which its reader leaves out: "महीने" lost its vowels, and no search found it.
 */
export async function readPieces(
  page: Page,
  getParts: () => Promise<ReturnType<typeof findParts>>,
): Promise<PageText> {
  const pieces = (await page.getTextContent()).items.filter(isPiece)
  if (!pieces.some(({ str }) => SHAPED.test(str))) return { pieces, groups: [] }
  const written = readWritten(await getParts(), page)
  if (!written.some((text) => text && SHAPED.test(text))) return { pieces, groups: [] }

  const { items } = await page.getTextContent({ includeMarkedContent: true })
  const isBegin = (item: Item) => !isPiece(item) && item.type.startsWith('begin')
  if (items.filter(isBegin).length !== written.length) return { pieces, groups: [] }
  const found: Piece[] = []
  /** The groups around the next piece, from the outermost. */
  const around: { text?: string; piece?: Piece }[] = []
  let next = 0
  for (const item of items) {
    if (!isPiece(item)) {
      if (isBegin(item)) around.push({ text: written[next++] })
      else around.pop()
      continue
    }
    const [left, end] = [leftOf(item), leftOf(item) + item.width]
    const piece = around.find((group) => group.piece)?.piece
    const group = around.find(({ text }) => text !== undefined)
    if (piece) {
      piece.width = Math.max(piece.width, end - leftOf(piece))
      piece.hasEOL ||= item.hasEOL
    } else if (item.str.trim() && group) {
      group.piece = { ...item, str: group.text! }
      found.push(group.piece)
    } else if (item.str.trim() || item.hasEOL || end - left > NO_BLANK * sizeOf(item)) found.push(item)
  }
  return { pieces: found, groups: written }
}

interface PageText {
  pieces: Piece[]
  /** What the groups of its letters say, in their order. */
  groups: readonly (string | undefined)[]
}

/** What the groups of a page say, in their order; undefined for those that tell nothing. */
function readWritten(read: (number: number) => Part, page: Page): (string | undefined)[] {
  const { num } = (page as unknown as { ref: { num: number } | null }).ref ?? {}
  const contents = /\/Contents\s*(?:\[([^\]]*)\]|(\d+ \d+ R))/.exec(num ? read(num).head : '')
  const streams = (contents?.[1] ?? contents?.[2] ?? '').match(/\d+(?= \d+ R)/g) ?? []
  const commands = streams.map((stream) => read(Number(stream)).content).join('\n')
  const written: (string | undefined)[] = []
  let text: string | undefined
  for (const [found, hex] of commands.matchAll(COMMANDS)) {
    if (hex !== undefined)
      text = (hex.match(/\w{4}/g) ?? [])
        .map((code) => String.fromCharCode(Number.parseInt(code, 16)))
        .join('')
    else if (found.startsWith('B')) {
      written.push(text)
      text = undefined
    }
  }
  return written
}

/** Strings may hold anything. */
const COMMANDS = /\/ActualText\s*<(?:FEFF|feff)(\w*)>|\((?:\\[^]|[^\\()])*\)|\bB(?:DC|MC)\b/g

interface Part {
  head: string
  content: string
}

/** Finds the parts of a file by their numbers. Nothing for those of a locked one. */
export function findParts(bytes: Buffer): (number: number) => Part {
  const places = new Map<number, number | Part>()
  for (let at = bytes.indexOf(BEGIN); at >= 0; at = bytes.indexOf(BEGIN, at + 1)) {
    const [number] = /\d+$/.exec(bytes.toString('latin1', Math.max(0, at - 9), at)) ?? []
    // Who changes a file writes what is new at its end.
    if (number) places.set(Number(number), at)
    if (bytes.toString('latin1', at, at + 200).includes('/ObjStm')) {
      for (const [packed, head] of unpack(readPart(bytes, at))) places.set(packed, { head, content: '' })
    }
  }
  return (number) => {
    const place = places.get(number) ?? { head: '', content: '' }
    return typeof place === 'number' ? readPart(bytes, place) : place
  }
}

/** First come the numbers of the parts, each with its place behind all of these. */
function unpack({ head, content }: Part): [number: number, text: string][] {
  const first = Number(/\/First\s+(\d+)/.exec(head)?.[1])
  const numbers = (content.slice(0, first).match(/\d+/g) ?? []).map(Number)
  return numbers.flatMap((number, at) =>
    at % 2 ? [] : [[number, content.slice(first + numbers[at + 1]!, first + (numbers[at + 3] ?? Infinity))]],
  )
}

const BEGIN = ' 0 obj'

function readPart(bytes: Buffer, start: number): Part {
  const end = bytes.indexOf('endobj', start)
  const stream = bytes.subarray(0, end).indexOf('stream', start)
  if (stream < 0) return { head: bytes.toString('latin1', start, end), content: '' }
  const head = bytes.toString('latin1', start, stream)
  const from = stream + (bytes[stream + 6] === 13 ? 8 : 7)
  const content = bytes.subarray(from, bytes.indexOf('endstream', from))
  try {
    return { head, content: (/FlateDecode/.test(head) ? inflateSync(content) : content).toString('latin1') }
  } catch {
    return { head, content: '' }
  }
}

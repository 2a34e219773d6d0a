import { type CellObject, utils, write } from '@e965/xlsx'
import JSZip from 'jszip'

export interface TableToSave {
  rows: readonly (readonly string[])[]
  /** Of the program: it says whether "1,5" is a number or "1.5". */
  language: string
}

/** Numbers become such, and look as they did. All else stays text, also what looks like a formula. */
export async function buildSpreadsheet({ rows, language }: TableToSave): Promise<Uint8Array> {
  const decimalSign = new Intl.NumberFormat(language).format(1.5).charAt(1)
  const number = new RegExp(String.raw`^([-−]?)(0|[1-9]\d*)(?:[${decimalSign}](\d+))?$`)
  const cells = rows.map((row) => row.map((text) => readNumber(text, number) ?? asLines(text)))
  const sheet = utils.aoa_to_sheet(cells)
  const columns = Math.max(...rows.map(({ length }) => length))
  sheet['!cols'] = Array.from({ length: columns }, (_, at) => ({
    wch: Math.min(WIDEST, Math.max(8, ...rows.map((row) => widthOf(row[at]) + 2))),
  }))
  sheet['!rows'] = rows.map((row) => {
    const lines = Math.max(...row.map(countLines))
    return lines > 1 ? { hpt: lines * LINE_POINTS } : {}
  })
  const book = write(utils.book_new(sheet), { type: 'array', bookType: 'xlsx', bookSST: true }) as ArrayBuffer
  return rows.flat().some((text) => text.includes('\n')) ? showLines(book) : new Uint8Array(book)
}

const LINE_POINTS = 16
const widthOf = (text = ''): number => Math.max(...text.split('\n').map(({ length }) => length))
/** Only cells with several lines wrap. */
const countLines = (text: string): number =>
  text.includes('\n')
    ? text.split('\n').reduce((sum, { length }) => sum + (Math.ceil(length / WIDEST) || 1), 0)
    : 1

/** The format "Text", which no other cell has, and its number in the file. */
const LINES = { z: '@', id: 49 }
const asLines = (text: string): CellObject | string =>
  text.includes('\n') ? { t: 's', v: text, z: LINES.z } : text

/** Sheets run the lines of a cell together unless its format says that it wraps, and the library writes only formats of numbers. */
async function showLines(book: ArrayBuffer): Promise<Uint8Array> {
  const archive = await JSZip.loadAsync(book)
  const styles = await archive.file('xl/styles.xml')!.async('string')
  const wrapped = styles.replace(
    new RegExp(`<xf numFmtId="${LINES.id}"([^>]*)/>`),
    '<xf numFmtId="0"$1 applyAlignment="1"><alignment wrapText="1"/></xf>',
  )
  archive.file('xl/styles.xml', wrapped)
  return archive.generateAsync({ type: 'uint8array', compression: 'DEFLATE' })
}

/** In letters. */
const WIDEST = 60

/** More get lost in a spreadsheet. */
const MOST_DIGITS = 15

function readNumber(text: string, pattern: RegExp): CellObject | undefined {
  const [, minus, whole = '', fraction = ''] = pattern.exec(text.trim()) ?? []
  if (!whole || whole.length + fraction.length > MOST_DIGITS) return undefined
  const size = Number(`${whole}.${fraction}`)
  return { t: 'n', v: minus ? -size : size, z: fraction ? `0.${'0'.repeat(fraction.length)}` : '0' }
}

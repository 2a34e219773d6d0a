import { type CellObject, utils, write } from '@e965/xlsx'
import JSZip from 'jszip'

import { writeFormulas } from '../../shared/markdown/formulaText.ts'
import { toUsualWidths } from '../../shared/utils/widths.ts'

/**
 * Numbers and days become such, and look as they did, so that one can reckon with them and sort by them. Texts stay texts, also
 * those that look like formulas.
 */
export async function buildSpreadsheet(rows: readonly (readonly string[])[]): Promise<Uint8Array> {
  // Sheets draw no formulas, and "$8{,}5$" is a number.
  const texts = rows.map((row) => row.map((text) => writeFormulas(text)))
  const decimal = findDecimalSign(texts.flat())
  const cells = texts.map((row) =>
    row.map((text) => readNumber(text, decimal) ?? readDay(text) ?? asLines(text)),
  )
  const sheet = utils.aoa_to_sheet(cells)
  const columns = Math.max(...rows.map(({ length }) => length))
  sheet['!cols'] = Array.from({ length: columns }, (_, at) => ({
    wch: Math.min(WIDEST, Math.max(8, ...texts.map((row) => widthOf(row[at]) + 2))),
  }))
  sheet['!rows'] = texts.map((row) => {
    const lines = Math.max(...row.map(countLines))
    return lines > 1 ? { hpt: lines * LINE_POINTS } : {}
  })
  const book = write(utils.book_new(sheet), { type: 'array', bookType: 'xlsx', bookSST: true }) as ArrayBuffer
  return texts.flat().some((text) => text.includes('\n')) ? showLines(book) : new Uint8Array(book)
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

type DecimalSign = '.' | ','

const other = (sign: DecimalSign) => (sign === ',' ? '.' : ',')

/** Prices whose currency, and where it stands, say that this is a thousand. A litre of petrol costs "1,759 €" or "€1.759". */
const THOUSANDS: Record<DecimalSign, RegExp> = {
  '.': /^[-−]?(?:[$£¥￥₩₹]\s?|€)[1-9]\d{0,2},\d{3}$|^[-−]?[1-9]\d{0,2},\d{3}\s?[円元]$/u,
  ',': /^[-−]?[1-9]\d{0,2}\.\d{3}\s?(?:[€₽₫đ]|руб\.?|lei)$/u,
}

/** "1.234" is a thousand for some and little more than one for others, so the other numbers beside it must tell. */
function findDecimalSign(texts: readonly string[]): DecimalSign | undefined {
  const tells = (text: string, sign: DecimalSign) =>
    THOUSANDS[sign].test(toUsualWidths(text).trim()) ||
    (readNumber(text, sign) && !readNumber(text, other(sign)))
  const count = (sign: DecimalSign) => texts.filter((text) => tells(text, sign)).length
  const commas = count(',')
  const points = count('.')
  // Where people write commas, accounts and dates have points.
  if (commas > 0 && commas >= points) return ','
  return points > 0 ? '.' : undefined
}

const UNIT = String.raw`\p{Sc}|%|руб\.?|円|元|đ|lei`
const numberPattern = (sign: DecimalSign) =>
  new RegExp(
    String.raw`^([-+−]?)((?:${UNIT})?\s?)((?:[1-9]\d{0,2}(?:([\s'’${other(sign)}])\d{3})(?:\4\d{3})*)|0|[1-9]\d*)(?:[${sign}](\d+))?(\s?(?:${UNIT})?)$`,
    'u',
  )
const NUMBERS = { '.': numberPattern('.'), ',': numberPattern(',') }
/** More get lost in a spreadsheet. */
const MOST_DIGITS = 15
/** With the code of the country. */
const FEWEST_OF_PHONE = 10

function readNumber(text: string, sign: DecimalSign | undefined): CellObject | undefined {
  if (!sign) {
    const number = readNumber(text, '.')
    return number?.v === readNumber(text, ',')?.v ? number : undefined
  }
  const found = NUMBERS[sign].exec(toUsualWidths(text).trim())
  if (!found) return readPower(text, sign)
  const [, plusOrMinus = '', before = '', whole = '', gap, fraction = '', after = ''] = found
  const digits = whole.replace(/\D/g, '')
  if (digits.length + fraction.length > MOST_DIGITS) return undefined
  // "+48 601 234 567" is called, not reckoned with.
  if (plusOrMinus === '+' && /\s/.test(gap ?? '') && digits.length >= FEWEST_OF_PHONE) return undefined
  const size = Number(`${digits}.${fraction}e${/%/.test(before + after) ? -2 : 0}`)
  const form = [
    quote(before),
    gap ? '#,##0' : '0',
    fraction && `.${'0'.repeat(fraction.length)}`,
    quote(after),
  ].join('')
  return {
    t: 'n',
    v: /[-−]/.test(plusOrMinus) ? -size : size,
    z: plusOrMinus === '+' ? `+${form};-${form}` : form,
  }
}

/** "1.25e-03", as programs write it. Without a fraction it may be the name of a part. */
function readPower(text: string, sign: DecimalSign): CellObject | undefined {
  const plain = text.trim().replace('−', '-').replace(sign, '.')
  const [, fraction] = /^[-+]?\d\.(\d{1,14})e[-+]?\d{1,2}$/i.exec(plain) ?? []
  if (!fraction || !text.includes(sign)) return undefined
  return { t: 'n', v: Number(plain), z: `0.${'0'.repeat(fraction.length)}E+00` }
}

const DAYS = [
  /^(?<day>\d\d?)\.(?<month>\d\d?)\.(?<year>\d{4})$/,
  /^(?<year>\d{4})-(?<month>\d\d)-(?<day>\d\d)$/,
]
const DAY_MS = 86_400_000

/** With slashes nobody can tell the day from the month. */
function readDay(text: string): CellObject | undefined {
  const found = DAYS.map((form) => form.exec(text.trim())?.groups).find(Boolean)
  const { year = '', month = '', day = '' } = found ?? {}
  const date = new Date(Date.UTC(Number(year), Number(month) - 1, Number(day)))
  // Sheets take 1900 for a leap year.
  if (Number(year) <= 1900 || date.getUTCMonth() !== Number(month) - 1) return undefined
  const form = `${'d'.repeat(day.length)}.${'m'.repeat(month.length)}.yyyy`
  return {
    t: 'n',
    v: (date.getTime() - Date.UTC(1899, 11, 30)) / DAY_MS,
    z: text.includes('-') ? 'yyyy-mm-dd' : form,
  }
}

/** A percent sign says what the number is, all other signs are only shown. */
const quote = (text: string): string => text.replace(/\s/g, ' ').replace(/[^% ]+/g, '"$&"')

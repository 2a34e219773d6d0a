import { utils, write } from '@e965/xlsx'

/** A number of one form only: "1.234" is a thousand for some and little more than one for others. */
const NUMBER = /^-?(?:0|[1-9]\d{0,14})(?:\.\d{1,15})?$/

/** Texts stay texts, also those that look like formulas. */
export function buildSpreadsheet(rows: readonly (readonly string[])[]): Uint8Array {
  const cells = rows.map((row) => row.map((text) => (NUMBER.test(text) ? Number(text) : text)))
  const book = utils.book_new(utils.aoa_to_sheet(cells))
  return new Uint8Array(write(book, { type: 'array', bookType: 'xlsx' }) as ArrayBuffer)
}

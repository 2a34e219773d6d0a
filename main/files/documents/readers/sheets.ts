import { read } from '@e965/xlsx'
import papaparse from 'papaparse'

import { rowsToText } from './table.ts'

const MOST_ROWS = 100_000

interface Cell {
  /** As it is shown. */
  w?: string
  v?: string | number | boolean | Date
}

/** Each sheet under its name. */
export function readSheets(bytes: Uint8Array): string {
  const workbook = read(bytes, { dense: true, cellDates: true, sheetRows: MOST_ROWS })
  return workbook.SheetNames.map((name) => {
    const rows = (workbook.Sheets[name] as { '!data'?: Cell[][] })['!data'] ?? []
    const text = rowsToText(shownRows(rows))
    return text && `## ${name}\n\n${text}`
  })
    .filter(Boolean)
    .join('\n\n')
}

/** In cells; beyond it nobody lines up columns. */
const WIDEST_GAP = 50

/** Only what is there: two cells at opposite corners would make a billion empty ones. */
function* shownRows(rows: Cell[][]): Generator<string[]> {
  for (const cells of Object.values(rows)) {
    const row: string[] = []
    let next = 0
    for (const [index, { w, v = '' }] of Object.entries(cells)) {
      const gap = Math.min(Number(index) - next, WIDEST_GAP)
      row.push(...Array.from({ length: gap }, () => ''))
      row.push(w ?? (v instanceof Date ? v.toISOString() : String(v)))
      next = Number(index) + 1
    }
    yield row
  }
}

/** Finds out what parts the cells. */
export function readCsv(text: string): string {
  return rowsToText(papaparse.parse<string[]>(text, { skipEmptyLines: true }).data)
}

import { type CellObject, read, utils } from '@e965/xlsx'
import papaparse from 'papaparse'

import { rowsToText } from './table.ts'

const MOST_ROWS = 100_000

interface Cell {
  /** As it is shown; missing where the reader doesn't know its format. */
  w?: string
  v?: string | number | boolean | Date
  /** The format of a number. */
  z?: string | number
}

/** Each sheet under its name. */
export function readSheets(bytes: Uint8Array): string {
  const workbook = read(bytes, {
    dense: true,
    cellDates: true,
    cellNF: true,
    // For dates that look as the system has them: else 5 March would be 3/5/26.
    dateNF: 'yyyy-mm-dd',
    sheetRows: MOST_ROWS,
  })
  return workbook.SheetNames.map((name) => {
    const rows = (workbook.Sheets[name] as { '!data'?: Cell[][] })['!data'] ?? []
    const text = rowsToText(shownRows(rows))
    return text && `## ${decode(name)}\n\n${text}`
  })
    .filter(Boolean)
    .join('\n\n')
}

const SIGNS: Record<string, string> = { amp: '&', quot: '"', apos: "'", lt: '<', gt: '>' }

/** Names of OpenDocument come as they stand in the file. */
const decode = (name: string) => name.replace(/&(amp|quot|apos|lt|gt);/g, (_, sign: string) => SIGNS[sign]!)

/** In cells; beyond it nobody lines up columns. */
const WIDEST_GAP = 50

/** Only what is there: two cells at opposite corners would make a billion empty ones. */
function* shownRows(rows: Cell[][]): Generator<string[]> {
  for (const cells of Object.values(rows)) {
    const row: string[] = []
    let next = 0
    for (const [index, cell] of Object.entries(cells)) {
      const gap = Math.min(Number(index) - next, WIDEST_GAP)
      row.push(...Array.from({ length: gap }, () => ''))
      row.push(show(cell))
      next = Number(index) + 1
    }
    yield row
  }
}

function show(cell: Cell): string {
  const { v = '', z } = cell
  const w = showAbroad(cell) ?? cell.w
  // A barcode is a number without a format, and no use without its last digits.
  const isCut = typeof v === 'number' && z === 'General' && /\dE/.test(w ?? '')
  // Nobody else knows whether 05/03/26 is in March.
  const isUnclear = v instanceof Date && /^\d+\/\d+\/\d/.test(w ?? '')
  // Of a Japanese era it knows the year of the world, not the name.
  if (w !== undefined && !isCut && !isUnclear) return v instanceof Date ? w.replace(/^g+/, '') : w
  if (!(v instanceof Date)) return String(v)
  const [day, time] = v.toISOString().slice(0, 16).split('T')
  return time === '00:00' ? day! : `${day} ${time}`
}

/** In "[$-816]0 %" the reader takes the country for dollars, and doesn't know a percent sign after a blank. */
function showAbroad(cell: Cell): string | undefined {
  if (cell.v instanceof Date || typeof cell.z !== 'string') return undefined
  const z = cell.z.replaceAll(/\[\$-[^\]]*\]/g, '').replaceAll(/(?<!")\\?[\s\u00a0]%/g, '%')
  return z === cell.z ? undefined : utils.format_cell({ ...cell, z, w: undefined } as CellObject)
}

/** Finds out what parts the cells. */
export function readCsv(text: string): string {
  return rowsToText(papaparse.parse<string[]>(text, { skipEmptyLines: true }).data)
}

import { clamp } from '@shared/utils/clamp'
import { type ReactNode, type RefObject, useEffect, useLayoutEffect } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

/** Longer texts don't make a column wider. */
const MOST_LETTERS = 60
/** The text with the most letters isn't always the widest. */
const MOST_SPARE = 0.1

/**
 * Gives the columns of a long table their widths. The browser leaves out rows that are out of sight, so each row is laid out
 * by itself and knows nothing of the others. `sections` are the children of the table.
 */
export function useColumnWidths(
  ref: RefObject<HTMLTableElement | null>,
  isLong: boolean,
  sections: ReactNode,
): void {
  const latest = useLatest(sections)
  useLayoutEffect(() => {
    if (isLong) fitColumns(ref.current!, sections)
  }, [ref, isLong, sections])
  useEffect(() => {
    const table = ref.current
    if (!isLong || !table) return
    const observer = new ResizeObserver(() => fitColumns(table, latest.current))
    observer.observe(table.parentElement!)
    const measureAgain = () => {
      measured.delete(table)
      fitColumns(table, latest.current)
    }
    document.fonts.addEventListener('loadingdone', measureAgain)
    return () => {
      observer.disconnect()
      document.fonts.removeEventListener('loadingdone', measureAgain)
    }
  }, [ref, isLong, latest])
}

/** On what the columns of a table were measured. */
const measured = new WeakMap<HTMLTableElement, string>()

function fitColumns(table: HTMLTableElement, sections: ReactNode): void {
  const longest = findLongest(table, sections as object[])
  const room = table.parentElement!.clientWidth
  const basis = [room, ...longest.map(({ letters }) => letters)].join()
  // In a hidden tab nothing has a size.
  if (room === 0 || measured.get(table) === basis) return
  measured.set(table, basis)
  nameColumns(longest.length)

  const sample = table.cloneNode() as HTMLTableElement
  sample.removeAttribute('class')
  sample.style.cssText = 'position: absolute; visibility: hidden'
  const row = document.createElement('tr')
  row.append(...longest.map(({ cell }) => cell.cloneNode(true)))
  sample.append(table.tHead!.cloneNode(true), table.tBodies[0]!.cloneNode(true), row)
  table.after(sample)
  const { width } = sample.getBoundingClientRect()
  const widths = Array.from(row.cells, (cell) => cell.getBoundingClientRect().width)
  const fontSize = parseFloat(getComputedStyle(sample).fontSize)
  sample.remove()

  const ems = (1 + clamp(room / width - 1, 0, MOST_SPARE)) / fontSize
  table.style.setProperty('--row', `${width * ems}em`)
  for (const [index, own] of widths.entries())
    table.style.setProperty(`--column-${index + 1}`, `${own * ems}em`)
}

interface Longest {
  letters: number
  cell: HTMLTableCellElement
}

/** By their section: only the last one of a growing table is new each time. */
const known = new WeakMap<object, readonly Longest[]>()

/** The longest cell of each column. */
function findLongest(table: HTMLTableElement, sections: readonly object[]): readonly Longest[] {
  const all = [table.tHead!, ...table.tBodies].map((drawn, index) => {
    const section = sections[index]!
    const cells = known.get(section) ?? longestOf(Array.from(drawn.rows, describeCells))
    known.set(section, cells)
    return cells
  })
  return longestOf(all)
}

const describeCells = ({ cells }: HTMLTableRowElement): Longest[] =>
  Array.from(cells, (cell) => ({ cell, letters: Math.min(cell.textContent.length, MOST_LETTERS) }))

function longestOf(rows: readonly (readonly Longest[])[]): readonly Longest[] {
  const longest: Longest[] = []
  for (const row of rows)
    for (const [column, cell] of row.entries())
      if (cell.letters > (longest[column]?.letters ?? -1)) longest[column] = cell
  return longest
}

const sheet = new CSSStyleSheet()

/** There is no other way to tell the columns of rows that stand by themselves. */
function nameColumns(count: number): void {
  if (sheet.cssRules.length === 0) document.adoptedStyleSheets.push(sheet)
  for (let column = sheet.cssRules.length + 1; column <= count; column++)
    sheet.insertRule(
      `.long-table > * > tr > :is(td, th):nth-child(${column}) { width: var(--column-${column}) }`,
      column - 1,
    )
}

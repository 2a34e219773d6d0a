export interface TableShape {
  columns: number
  hasNames: boolean
  /** How many columns before a cell are taken by cells from above. */
  taken: ReadonlyMap<Node, number>
  /** It stands in a cell of another one, where there is room for words alone. */
  isWithinCell: boolean
}

const shapes = new WeakMap<Element, TableShape>()

/** Where the cells of a table stand. Found once for all of them: there may be thousands. */
export function shapeOf(table: Element): TableShape {
  const known = shapes.get(table)
  if (known) return known
  const around = table.parentElement?.closest('table')
  const shape = { ...measure(table), isWithinCell: around ? isTable(shapeOf(around)) : false }
  shapes.set(table, shape)
  return shape
}

/** With a single column and no name above it, it is a frame around its text, or the page of a mail. */
export const isTable = ({ columns, hasNames, isWithinCell }: TableShape): boolean =>
  columns > 1 || hasNames || isWithinCell

export const widthOf = (cell: Node): number => span(cell, 'colspan')

function measure(table: Element): Omit<TableShape, 'isWithinCell'> {
  const taken = new Map<Node, number>()
  /** For each column how many rows further down are taken. */
  const below: number[] = []
  let [columns, hasNames] = [0, false]
  for (const row of rowsOf(table)) {
    let column = 0
    for (const cell of childrenOf(row, /^T[HD]$/)) {
      const start = column
      for (; below[column]; column += 1) below[column]! -= 1
      taken.set(cell, column - start)
      hasNames ||= cell.nodeName === 'TH'
      for (const end = column + widthOf(cell); column < end; column += 1)
        below[column] = span(cell, 'rowspan') - 1
    }
    columns = Math.max(columns, column)
    for (; column < below.length; column += 1) if (below[column]) below[column]! -= 1
  }
  return { columns, hasNames, taken }
}

const childrenOf = (node: Node, names: RegExp) =>
  Array.from(node.childNodes).filter(({ nodeName }) => names.test(nodeName))

const rowsOf = (table: Node): Node[] =>
  childrenOf(table, /^(?:TR|THEAD|TBODY|TFOOT)$/).flatMap((part) =>
    part.nodeName === 'TR' ? part : childrenOf(part, /^TR$/),
  )

/** Pages write 100 for "all", whatever there is. */
const WIDEST = 50

const span = (cell: Node, name: 'colspan' | 'rowspan'): number => {
  const given = Number.parseInt((cell as Element).getAttribute(name) ?? '', 10) || 1
  return Math.max(1, name === 'colspan' ? Math.min(given, WIDEST) : given)
}

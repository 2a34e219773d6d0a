export interface TableShape {
  columns: number
  hasNames: boolean
  /** Number of columns before each cell that are taken by cells from above (`rowspan`). */
  taken: ReadonlyMap<Node, number>
  /** Whether the table is in a cell of another one, where there is only room for text. */
  isWithinCell: boolean
}

const shapes = new WeakMap<Element, TableShape>()

/** Returns the layout of a table's cells. It is cached, since each of thousands of cells may ask for it. */
export function shapeOf(table: Element): TableShape {
  const known = shapes.get(table)
  if (known) return known
  const around = table.parentElement?.closest('table')
  const shape = { ...measure(table), isWithinCell: around ? isTable(shapeOf(around)) : false }
  shapes.set(table, shape)
  return shape
}

/**
 * Whether a table contains data. With a single column and no heading it is only a frame around its text, or the layout
 * of an e-mail.
 */
export const isTable = ({ columns, hasNames, isWithinCell }: TableShape): boolean =>
  columns > 1 || hasNames || isWithinCell

export const widthOf = (cell: Node): number => span(cell, 'colspan')

function measure(table: Element): Omit<TableShape, 'isWithinCell'> {
  const taken = new Map<Node, number>()
  /** Number of further rows that are taken in each column (`rowspan`). */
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

/** Maximum of `colspan`, because pages write 100 for "all columns". */
const WIDEST = 50

const span = (cell: Node, name: 'colspan' | 'rowspan'): number => {
  const given = Number.parseInt((cell as Element).getAttribute(name) ?? '', 10) || 1
  return Math.max(1, name === 'colspan' ? Math.min(given, WIDEST) : given)
}

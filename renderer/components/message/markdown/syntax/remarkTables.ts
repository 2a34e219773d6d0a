import { forEachNode } from '@shared/markdown/forEachNode'
import type { Root, Table } from 'mdast'

const MOST_EMPTY_CELLS = 10_000

/** Short rows are filled up to the width of the table, by which a small text could ask for millions of cells. */
export function remarkTables() {
  return (tree: Root) =>
    forEachNode(tree, (node) => {
      if (node.type === 'table') limitEmptyCells(node)
    })
}

export function limitEmptyCells(table: Table): void {
  if (!table.align) return
  const { length } = table.align
  const missing = table.children.reduce((sum, row) => sum + Math.max(0, length - row.children.length), 0)
  // Rows are as long as they were written where the columns have no alignment.
  if (missing > MOST_EMPTY_CELLS) table.align = null
}

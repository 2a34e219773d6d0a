import type { Node } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import { cellAround, CellSelection, TableMap } from '@tiptap/pm/tables'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'

/** The selected cells as seen from their table; rows and columns count from 0, the last ones belong to them. */
interface CellSelectionBounds {
  tablePos: number
  tableStart: number
  map: TableMap
  minRow: number
  maxRow: number
  minCol: number
  maxCol: number
}

interface SelectedCells extends CellSelectionBounds {
  table: Node
  cells: { position: number; node: Node; rect: ReturnType<TableMap['findCell']> }[]
}

function readCells(selection: Selection | undefined): SelectedCells | undefined {
  if (!(selection instanceof CellSelection)) return undefined
  const { $anchorCell } = selection
  for (let depth = $anchorCell.depth; depth > 0; depth--) {
    const table = $anchorCell.node(depth)
    if (table.type.spec.tableRole !== 'table') continue
    const tablePos = $anchorCell.before(depth)
    const tableStart = tablePos + 1
    const map = TableMap.get(table)
    const cells: SelectedCells['cells'] = []
    selection.forEachCell((node, position) =>
      cells.push({ node, position, rect: map.findCell(position - tableStart) }),
    )
    if (cells.length === 0) return undefined
    return {
      table,
      cells,
      tablePos,
      tableStart,
      map,
      minRow: Math.min(...cells.map(({ rect }) => rect.top)),
      maxRow: Math.max(...cells.map(({ rect }) => rect.bottom)) - 1,
      minCol: Math.min(...cells.map(({ rect }) => rect.left)),
      maxCol: Math.max(...cells.map(({ rect }) => rect.right)) - 1,
    }
  }
  return undefined
}

/** Of the selected cells, or of the one in which somebody writes. Undefined when they aren't of this very table. */
export function getCellSelectionBounds(view: EditorView, table: Node): CellSelectionBounds | undefined {
  const { selection } = view.state
  const selected = readCells(selection) ?? (view.hasFocus() ? readCells(aroundCursor(selection)) : undefined)
  return selected?.table === table ? selected : undefined
}

function aroundCursor({ $from, $to }: Selection): CellSelection | undefined {
  const cell = cellAround($from)
  return cell && cell.pos === cellAround($to)?.pos ? new CellSelection(cell) : undefined
}

/** Puts the cursor into a cell of the table in which cells are selected. */
export function goToCell(tr: Transaction, [row, column]: readonly [number, number]): boolean {
  const selected = readCells(tr.selection)
  if (!selected) return false
  const cell = selected.tableStart + selected.map.positionAt(row, column, selected.table)
  tr.setSelection(Selection.near(tr.doc.resolve(cell + 1)))
  return true
}

export function createCellSelectionDecorationSet(doc: Node, selection: Selection): DecorationSet {
  const selected = readCells(selection)
  if (!selected) return DecorationSet.empty
  const { minRow, maxRow, minCol, maxCol } = selected
  return DecorationSet.create(
    doc,
    selected.cells.map(({ node, position, rect }) => {
      const classes = [
        'selectedCell',
        rect.top === minRow && 'selection-top',
        rect.bottom - 1 === maxRow && 'selection-bottom',
        rect.left === minCol && 'selection-left',
        rect.right - 1 === maxCol && 'selection-right',
      ]
      return Decoration.node(position, position + node.nodeSize, { class: classes.filter(Boolean).join(' ') })
    }),
  )
}

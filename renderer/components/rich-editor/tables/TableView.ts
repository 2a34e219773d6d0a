import { TableView as PlainTableView } from '@tiptap/extension-table'
import type { Node } from '@tiptap/pm/model'
import { addColumn, addRow, CellSelection, TableMap } from '@tiptap/pm/tables'
import type { EditorView, ViewMutationRecord } from '@tiptap/pm/view'

import i18n from '@renderer/i18n'

import { getCellSelectionBounds } from './cellSelection'

type Kind = 'row' | 'column'

export interface TableAction {
  kind: Kind
  index: number
  /** The middle of the trigger, in pixels of the window. */
  position: { x: number; y: number }
}

/**
 * A table with a button at its end for another row or column, and, while somebody writes in it or selects cells, one on
 * its border that opens the menu of the row or column.
 */
export class TableView extends PlainTableView {
  readonly #buttons: Readonly<Record<Kind, HTMLButtonElement>>
  readonly #triggers: Readonly<Record<Kind, HTMLButtonElement>>
  /** Reading and writing change without a word to the table. */
  readonly #modeObserver = new MutationObserver(() => this.#followMode())
  #frame = 0

  constructor(
    node: Node,
    cellMinWidth: number,
    private readonly view: EditorView,
    private readonly onAction: (action: TableAction) => void,
  ) {
    super(node, cellMinWidth, view)
    const container = document.createElement('div')
    container.className = 'table-container'
    container.append(this.table)
    this.#buttons = {
      column: this.#makeButton('add-column-button', i18n.t('richEditor.action.table.insertColumnAfter')),
      row: this.#makeButton('add-row-button', i18n.t('richEditor.action.table.insertRowAfter')),
    }
    this.#triggers = {
      row: this.#makeButton('row-action-trigger', i18n.t('richEditor.action.table.row')),
      column: this.#makeButton('column-action-trigger', i18n.t('richEditor.action.table.column')),
    }
    this.dom.append(
      container,
      this.#buttons.column,
      this.#buttons.row,
      this.#triggers.row,
      this.#triggers.column,
    )
    for (const kind of ['row', 'column'] as const) {
      this.#buttons[kind].addEventListener('click', (event) => this.#append(kind, event))
      const trigger = this.#triggers[kind]
      trigger.tabIndex = -1
      trigger.style.display = 'none'
      trigger.addEventListener('click', (event) => this.#openMenu(kind, event))
    }
    document.addEventListener('selectionchange', this.#planPlacement)
    this.#modeObserver.observe(view.dom, { attributeFilter: ['contenteditable'] })
    this.#followMode()
  }

  override update(node: Node): boolean {
    if (!super.update(node)) return false
    this.#followMode()
    return true
  }

  override ignoreMutation(mutation: ViewMutationRecord): boolean {
    return mutation.type !== 'selection' && !this.contentDOM.contains(mutation.target)
  }

  stopEvent = ({ target }: Event): boolean => target instanceof HTMLButtonElement

  destroy(): void {
    document.removeEventListener('selectionchange', this.#planPlacement)
    this.#modeObserver.disconnect()
    cancelAnimationFrame(this.#frame)
  }

  get #isEditable(): boolean {
    return this.view.editable
  }

  #makeButton(className: string, label: string): HTMLButtonElement {
    const button = document.createElement('button')
    Object.assign(button, {
      type: 'button',
      className,
      contentEditable: 'false',
      ariaLabel: label,
      title: label,
    })
    // The selection stays in its cell.
    button.addEventListener('mousedown', (event) => event.preventDefault())
    return button
  }

  #followMode(): void {
    this.dom.classList.toggle('is-readonly', !this.#isEditable)
    for (const button of Object.values(this.#buttons)) {
      button.disabled = !this.#isEditable
      button.hidden = !this.#isEditable
    }
    this.#planPlacement()
  }

  /** Undefined when the table is gone. */
  #findStart(): number | undefined {
    let start: number | undefined
    this.view.state.doc.descendants((node, position) => {
      if (node === this.node) start = position + 1
      return start === undefined
    })
    return start
  }

  /** The cursor stays in its cell. */
  #append(kind: Kind, event: Event): void {
    event.preventDefault()
    event.stopPropagation()
    const tableStart = this.#findStart()
    if (!this.#isEditable || tableStart === undefined) return
    const map = TableMap.get(this.node)
    const table = { map, tableStart, table: this.node, left: 0, top: 0, right: map.width, bottom: map.height }
    const { tr } = this.view.state
    this.view.dispatch(kind === 'row' ? addRow(tr, table, map.height) : addColumn(tr, table, map.width))
    this.view.focus()
  }

  #openMenu(kind: Kind, event: Event): void {
    event.preventDefault()
    event.stopPropagation()
    const bounds = getCellSelectionBounds(this.view, this.node)
    if (!bounds) return
    const { map, tableStart } = bounds
    const index = kind === 'row' ? bounds.maxRow : bounds.maxCol
    const [first, last] =
      kind === 'row'
        ? [index * map.width, (index + 1) * map.width - 1]
        : [index, (map.height - 1) * map.width + index]
    const { state } = this.view
    const selection = CellSelection.create(
      state.doc,
      tableStart + map.map[first]!,
      tableStart + map.map[last]!,
    )
    this.view.dispatch(state.tr.setSelection(selection))
    const { left, top, width, height } = this.#triggers[kind].getBoundingClientRect()
    this.onAction({ kind, index, position: { x: left + width / 2, y: top + height / 2 } })
    this.#planPlacement()
  }

  #planPlacement = (): void => {
    cancelAnimationFrame(this.#frame)
    this.#frame = requestAnimationFrame(() => this.dom.isConnected && this.#placeTriggers())
  }

  /** On the borders of the table, level with the last selected row and column. */
  #placeTriggers(): void {
    const bounds = this.#isEditable ? getCellSelectionBounds(this.view, this.node) : undefined
    const findCell = (row: number, column: number) => {
      const position = bounds && bounds.tableStart + bounds.map.map[row * bounds.map.width + column]!
      const element = position === undefined ? null : this.view.nodeDOM(position)
      return element instanceof HTMLElement ? element.getBoundingClientRect() : undefined
    }
    const corner = findCell(0, 0)
    const row = bounds && findCell(bounds.maxRow, 0)
    const column = bounds && findCell(0, bounds.maxCol)
    const place = (kind: Kind, x: number | undefined, y: number | undefined) => {
      const trigger = this.#triggers[kind]
      trigger.style.display = x === undefined || y === undefined ? 'none' : 'flex'
      if (x === undefined || y === undefined) return
      trigger.style.left = `${x - trigger.offsetWidth / 2}px`
      trigger.style.top = `${y - trigger.offsetHeight / 2}px`
    }
    place('row', row && corner && row.left - corner.left, row && corner && middle(row) - corner.top)
    place(
      'column',
      column && corner && column.left + column.width / 2 - corner.left,
      column && corner && column.top - corner.top,
    )
  }
}

const middle = ({ top, height }: DOMRect): number => top + height / 2

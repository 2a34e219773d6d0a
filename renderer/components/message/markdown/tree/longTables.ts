import type { Element } from 'hast'
import { cloneElement, isValidElement, type ReactElement, type ReactNode } from 'react'

import { limitEmptyCells } from '../syntax/remarkTables'
import { describePassage, type Passage } from './PassageReader'

/** So many rows are written together, and drawn or left out. */
const ROWS = 50
/** Nobody reads more; each costs a rule of its own (columnWidths.ts). */
const MOST_COLUMNS = 100

/** Cuts passages with a long table into pieces. Only the last one changes while the table grows. */
export class TableCutter {
  /** By the first row of each, and what it was made of. */
  private readonly pieces = new WeakMap<object, { parts: readonly unknown[]; piece: Passage }>()

  /** Each piece has the head of the table. Undefined when there is nothing to cut. */
  cut({ source, tree: { children }, targets }: Passage): Passage[] | undefined {
    const at = children.findIndex((node) => node.type === 'table' && node.children.length > ROWS + 1)
    const table = children[at]
    if (table?.type !== 'table' || table.children[0]!.children.length > MOST_COLUMNS) return undefined
    limitEmptyCells(table)
    const [head, ...rows] = table.children
    const count = Math.ceil(rows.length / ROWS)
    return Array.from({ length: count }, (_, index) => {
      const own = rows.slice(index * ROWS, (index + 1) * ROWS)
      const before = index === 0 ? children.slice(0, at) : []
      const after = index === count - 1 ? children.slice(at + 1) : []
      const parts = [table.align, head, ...before, ...own, ...after, ...targets]
      const known = this.pieces.get(own[0]!)
      if (known?.parts.length === parts.length && parts.every((part, place) => part === known.parts[place]))
        return known.piece
      const nodes = [...before, { ...table, children: [head!, ...own] }, ...after]
      const piece = { ...describePassage(source, { type: 'root', children: nodes }), targets }
      this.pieces.set(own[0]!, { parts, piece })
      return piece
    })
  }
}

type Parent = ReactElement<{ node?: Element; children?: ReactNode; isLong?: boolean }>

/**
 * The blocks of the pieces, with one table for all. It has a body for each, and the browser leaves out those that are out of
 * sight. Undefined when a piece has come out as something else, as when HTML in a cell ends the table.
 */
export function joinTable(pieces: readonly (readonly ReactNode[])[]): ReactNode[] | undefined {
  const [first, ...others] = pieces
  const last = others.pop()
  if (!first || !last || others.some(({ length }) => length > 1)) return undefined
  const tables = [first.at(-1), ...others.map(([table]) => table), last[0]]
  const bodies = tables.map((table, index) => (isTable(table) ? bodyOf(table, index) : undefined))
  const [table] = tables
  if (!isTable(table) || !bodies.every((body) => body !== undefined)) return undefined
  const whole = cloneElement(table, { isLong: true }, childrenOf(table)[0], ...bodies)
  return [...first.slice(0, -1), whole, ...last.slice(1)]
}

/** React has nothing to do for those that stay the same. */
const bodies = new WeakMap<Parent, ReactElement>()

function bodyOf(table: Parent, index: number): ReactElement | undefined {
  const known = bodies.get(table)
  if (known) return known
  const [, body, ...others] = childrenOf(table)
  if (!isValidElement(body) || others.length > 0) return undefined
  const keyed = cloneElement(body, { key: `tbody-${index}` })
  bodies.set(table, keyed)
  return keyed
}

const isTable = (block: ReactNode): block is Parent =>
  isValidElement<{ node?: Element }>(block) && block.props.node?.tagName === 'table'

const childrenOf = ({ props: { children } }: Parent): ReactNode[] =>
  Array.isArray(children) ? children : [children]

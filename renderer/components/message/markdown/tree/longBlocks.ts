import type { Element } from 'hast'
import type { List, RootContent, Table } from 'mdast'
import { cloneElement, isValidElement, type ReactElement, type ReactNode } from 'react'

import { limitEmptyCells } from '../syntax/remarkTables'
import { describePassage, type Passage } from './PassageReader'

/** So many rows or items are written together; rows are also drawn or left out together. */
const SIZE = 50
/** Nobody reads more; each costs a rule of its own (columnWidths.ts). */
const MOST_COLUMNS = 100

/** Cuts passages with a long table or list into pieces. Only the last one changes while it grows. */
export class BlockCutter {
  /** By the first row or item of each, and what it was made of. */
  private readonly pieces = new WeakMap<object, { parts: readonly unknown[]; piece: Passage }>()

  /** Each piece has the head of the table. Undefined when there is nothing to cut. */
  cut({ source, tree: { children }, targets }: Passage): Passage[] | undefined {
    const at = children.findIndex(isLong)
    const block = children[at] as Table | List | undefined
    if (!block) return undefined
    const { head, rows, look } = block.type === 'table' ? describeTable(block) : describeList(block)
    const count = Math.ceil(rows.length / SIZE)
    return Array.from({ length: count }, (_, index) => {
      const own = rows.slice(index * SIZE, (index + 1) * SIZE)
      const before = index === 0 ? children.slice(0, at) : []
      const after = index === count - 1 ? children.slice(at + 1) : []
      const parts = [...Object.values(look), ...head, ...before, ...own, ...after, ...targets]
      const known = this.pieces.get(own[0]!)
      if (known?.parts.length === parts.length && parts.every((part, place) => part === known.parts[place]))
        return known.piece
      const nodes = [...before, { ...block, ...look, children: [...head, ...own] } as RootContent, ...after]
      const piece = { ...describePassage(source, { type: 'root', children: nodes }), targets }
      this.pieces.set(own[0]!, { parts, piece })
      return piece
    })
  }
}

const isLong = (node: RootContent): boolean =>
  node.type === 'table'
    ? node.children.length > SIZE + 1 && node.children[0]!.children.length <= MOST_COLUMNS
    : node.type === 'list' && node.children.length > SIZE

function describeTable(table: Table) {
  limitEmptyCells(table)
  const [head, ...rows] = table.children
  return { head: [head!], rows, look: { align: table.align } }
}

/** One item with a paragraph of its own makes room between all of them. */
function describeList({ ordered, start, spread, children }: List) {
  const isLoose = spread || children.some((item) => item.spread ?? item.children.length > 1)
  return { head: [], rows: children, look: { ordered, start, spread: isLoose } }
}

type Parent = ReactElement<{ node?: Element; children?: ReactNode; isLong?: boolean }>

/**
 * The blocks of the pieces, with one table or list for all. Undefined when a piece has come out as something else, as when
 * HTML in a cell ends the table.
 */
export function joinPieces(pieces: readonly (readonly ReactNode[])[]): ReactNode[] | undefined {
  const [first, ...others] = pieces
  const last = others.pop()
  if (!first || !last || others.some(({ length }) => length > 1)) return undefined
  const blocks = [first.at(-1), ...others.map(([block]) => block), last[0]]
  const [block] = blocks
  const name = tagOf(block)
  if (!isParent(block) || !blocks.every((other) => isParent(other) && tagOf(other) === name)) return undefined
  const whole = name === 'table' ? joinTable(block, blocks as Parent[]) : joinList(block, blocks as Parent[])
  return whole && [...first.slice(0, -1), whole, ...last.slice(1)]
}

/** It has a body for each piece, and the browser leaves out those that are out of sight. */
function joinTable(table: Parent, tables: readonly Parent[]): ReactElement | undefined {
  const bodies = tables.flatMap((piece, index) => contentOf(piece, () => bodyOf(piece, index)))
  if (bodies.length < tables.length) return undefined
  return cloneElement(table, { isLong: true }, childrenOf(table)[0], ...bodies)
}

function bodyOf(table: Parent, index: number): ReactNode[] {
  const [, body, ...others] = childrenOf(table)
  return isValidElement(body) && others.length === 0 ? [cloneElement(body, { key: `tbody-${index}` })] : []
}

function joinList(list: Parent, lists: readonly Parent[]): ReactElement {
  const children = lists.flatMap((piece, index) => contentOf(piece, () => itemsOf(piece, index * SIZE)))
  const items = lists.flatMap((piece) => piece.props.node!.children)
  return cloneElement(list, { node: { ...list.props.node!, children: items }, children })
}

/** With the keys that they have in a short list, so that nothing is drawn anew when it gets long. */
function itemsOf(list: Parent, start: number): ReactNode[] {
  let count = start
  return childrenOf(list).map((child) => {
    if (!isValidElement(child)) return child
    count += 1
    return cloneElement(child, { key: `li-${count - 1}` })
  })
}

/** React has nothing to do for what stays the same. */
const contents = new WeakMap<Parent, ReactNode[]>()

function contentOf(piece: Parent, read: () => ReactNode[]): ReactNode[] {
  const known = contents.get(piece) ?? read()
  contents.set(piece, known)
  return known
}

const isParent = (block: ReactNode): block is Parent => isValidElement(block)

const tagOf = (block: ReactNode): string | undefined =>
  isParent(block) && /^(?:table|ol|ul)$/.test(block.props.node?.tagName ?? '')
    ? block.props.node!.tagName
    : undefined

const childrenOf = ({ props: { children } }: Parent): ReactNode[] =>
  Array.isArray(children) ? children : [children]

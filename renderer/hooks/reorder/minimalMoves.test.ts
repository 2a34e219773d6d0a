import type { Move } from '@shared/data/api/order'
import { describe, expect, it } from 'vitest'

import { computeMinimalMoves, reorderLocally } from './minimalMoves'

const list = (ids: string) => ids.split('').map((id) => ({ id }))
const idsOf = (items: { id: string }[]) => items.map(({ id }) => id).join('')
const apply = (ids: string, moves: Move[]) =>
  idsOf(moves.reduce((items, { id, anchor }) => reorderLocally(items, id, anchor), list(ids)))

describe('the moves from one order to another', () => {
  it.each([
    ['ABCD', 'ABCD', []],
    ['ABCD', 'DABC', [{ id: 'D', anchor: { position: 'first' } }]],
    ['ABCD', 'BCDA', [{ id: 'A', anchor: { after: 'D' } }]],
    ['ABCD', 'BACD', [{ id: 'B', anchor: { position: 'first' } }]],
    [
      'ABCD',
      'DCBA',
      [
        { id: 'D', anchor: { position: 'first' } },
        { id: 'C', anchor: { after: 'D' } },
        { id: 'B', anchor: { after: 'C' } },
      ],
    ],
  ])('are the fewest: %s to %s', (from, to, moves) => {
    expect(computeMinimalMoves(list(from), list(to))).toEqual(moves)
  })

  it('lead there for every order', () => {
    const orders = (ids: string): string[] =>
      ids.length < 2
        ? [ids]
        : ids.split('').flatMap((id) => orders(ids.replace(id, '')).map((rest) => id + rest))
    const all = orders('ABCDE')
    expect(all.map((order) => apply('ABCDE', computeMinimalMoves(list('ABCDE'), list(order))))).toEqual(all)
  })

  it.each([
    ['AB', 'ABC', 'length 3 vs 2'],
    ['AB', 'AC', 'newList id "C" does not exist'],
    ['AB', 'AA', 'duplicate ids'],
  ])('are none when items differ: %s and %s', (from, to, reason) => {
    expect(() => computeMinimalMoves(list(from), list(to))).toThrow(reason)
  })
})

describe('one item', () => {
  it('moves next to another, or to an end', () => {
    const move = (id: string, anchor: Move['anchor']) => idsOf(reorderLocally(list('ABC'), id, anchor))
    expect(move('C', { before: 'B' })).toBe('ACB')
    expect(move('A', { after: 'C' })).toBe('BCA')
    expect(move('A', { position: 'last' })).toBe('BCA')
    expect(() => move('A', { before: 'A' })).toThrow('cannot anchor item "A" before itself')
    expect(() => move('A', { after: 'X' })).toThrow('anchor id "X" not found (moving "A")')
    expect(() => move('X', { position: 'first' })).toThrow('target id "X" not found')
    expect(() => reorderLocally([{ key: 'a' }], 'a', { position: 'first' })).toThrow('at idKey="id"')
  })
})

import type { Move } from '@shared/data/api/order'
import { asc, eq } from 'drizzle-orm'
import { beforeEach, describe, expect, it } from 'vitest'

import type { Db } from './connection'
import {
  applyMoves,
  applyScopedMoves,
  generateOrderKeyBetween,
  insertManyWithOrderKey,
  insertWithOrderKey,
} from './orderKeys'
import { groupTable, promptTable } from './schema'
import { testDatabase } from './testDatabase'

let db: Db

const prompt = (id: string) => ({ id, title: id, content: id })

const prompts = () =>
  db
    .select()
    .from(promptTable)
    .orderBy(asc(promptTable.orderKey))
    .all()
    .map((row) => row.id)
    .join('')
const move = (...moves: Move[]) =>
  db.transaction((tx) => applyMoves(tx, promptTable, moves, { pkColumn: promptTable.id }))

beforeEach(() => {
  db = testDatabase()
  insertManyWithOrderKey(db, promptTable, ['a', 'b', 'c', 'd', 'e'].map(prompt))
})

describe('moves', () => {
  it.each<[string, Move[], string]>([
    ['to the front', [{ id: 'c', anchor: { position: 'first' } }], 'cabde'],
    ['to the end', [{ id: 'c', anchor: { position: 'last' } }], 'abdec'],
    ['before another', [{ id: 'e', anchor: { before: 'b' } }], 'aebcd'],
    ['after another', [{ id: 'a', anchor: { after: 'd' } }], 'bcdae'],
    ['where it already is', [{ id: 'b', anchor: { after: 'a' } }], 'abcde'],
    [
      'to places that earlier moves made',
      [
        { id: 'e', anchor: { position: 'first' } },
        { id: 'c', anchor: { after: 'e' } },
        { id: 'a', anchor: { after: 'c' } },
      ],
      'ecabd',
    ],
    [
      'by the last wish when one row is named twice',
      [
        { id: 'a', anchor: { position: 'last' } },
        { id: 'a', anchor: { after: 'b' } },
      ],
      'bacde',
    ],
  ])('%s', (_, moves, expected) => {
    move(...moves)
    expect(prompts()).toBe(expected)
  })

  it('changes nothing when one of them fails', () => {
    const first: Move = { id: 'e', anchor: { position: 'first' } }
    expect(() => move(first, { id: 'a', anchor: { after: 'nobody' } })).toThrow("prompt 'nobody' not found")
    expect(() => move(first, { id: 'nobody', anchor: { after: 'a' } })).toThrow("prompt 'nobody' not found")
    expect(() => move(first, { id: 'a', anchor: { after: 'a' } })).toThrow(
      `applyMoves: anchor "after" id "a" cannot equal the move's own id`,
    )
    expect(prompts()).toBe('abcde')
  })

  it('stay within one list of the table', () => {
    const list = (entityType: 'topic' | 'agent', ...ids: string[]) =>
      ids.forEach((id) =>
        insertWithOrderKey(
          db,
          groupTable,
          { id, name: id, entityType },
          { scope: eq(groupTable.entityType, entityType) },
        ),
      )
    list('topic', 't1', 't2')
    list('agent', 'a1')
    const columns = { pkColumn: groupTable.id, scopeColumn: groupTable.entityType }
    const moveGroups = (...moves: Move[]) =>
      db.transaction((tx) => applyScopedMoves(tx, groupTable, moves, columns))

    expect(() => moveGroups({ id: 't1', anchor: { after: 'a1' } })).toThrow("group 'a1' not found")
    expect(() =>
      moveGroups({ id: 't1', anchor: { position: 'last' } }, { id: 'a1', anchor: { position: 'last' } }),
    ).toThrow('batch spans multiple scopes')
    moveGroups({ id: 't1', anchor: { position: 'last' } })
    const order = db
      .select()
      .from(groupTable)
      .where(eq(groupTable.entityType, 'topic'))
      .orderBy(groupTable.orderKey)
    expect(order.all().map((row) => row.id)).toEqual(['t2', 't1'])
  })
})

it('puts several new rows in front, in their own order', () => {
  insertManyWithOrderKey(db, promptTable, ['x', 'y', 'z'].map(prompt), { position: 'first' })
  expect(prompts()).toBe('xyzabcde')
})

it('finds a key between two neighbours again and again', () => {
  let [lower, upper] = [generateOrderKeyBetween(), generateOrderKeyBetween(generateOrderKeyBetween())]
  for (let i = 0; i < 500; i++) {
    const key = generateOrderKeyBetween(lower, upper)
    expect(lower < key && key < upper && !key.includes(':')).toBe(true)
    if (i % 2) lower = key
    else upper = key
  }
})

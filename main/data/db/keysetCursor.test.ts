import { expect, it } from 'vitest'

import { encodeCursor, keysetOrdering, parseCursor, parseNumberKey } from './keysetCursor'
import { fileEntryTable } from './schema'
import { testDatabase } from './testDatabase'

it('pages through rows of equal keys without loss or repeat', () => {
  const db = testDatabase()
  const rows = ['d', 'b', 'a:1', 'c', 'e'].map((id, i) => ({
    id,
    origin: 'internal' as const,
    name: id,
    size: 0,
    createdAt: i < 4 ? 7 : 9,
  }))
  db.insert(fileEntryTable).values(rows).run()

  const ordering = keysetOrdering<number>(fileEntryTable.createdAt, fileEntryTable.id, {
    major: 'desc',
    tie: 'asc',
  })
  const seen: string[] = []
  let next: string | undefined
  do {
    const cursor = parseCursor(next, parseNumberKey)
    const page = db
      .select()
      .from(fileEntryTable)
      .where(cursor ? ordering.where(cursor) : undefined)
      .orderBy(...ordering.orderBy)
      .limit(2)
      .all()
    seen.push(...page.map((row) => row.id))
    next = page.length ? encodeCursor(page.at(-1)!.createdAt, page.at(-1)!.id) : undefined
  } while (next)
  expect(seen).toEqual(['e', 'a:1', 'b', 'c', 'd'])
})

it.each([undefined, '', 'nocolon', ':id', '7:', '%E0%A4:id', 'soon:id', ' :id'])(
  'the cursor %j is the first page',
  (cursor) => {
    expect(parseCursor(cursor, parseNumberKey)).toBeNull()
  },
)

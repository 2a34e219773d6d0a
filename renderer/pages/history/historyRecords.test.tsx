import '@renderer/services/testing'

import { expect, it } from 'vitest'

import { filterHistoryRecords, findRecordAfterDeletion } from './historyRecord'

const items = ['a', 'b', 'c', 'd'].map((id) => ({ id }))
it.each([
  [['b'], 'b', 'c'],
  [['b', 'c', 'd'], 'b', 'a'],
  [['a', 'b', 'c', 'd'], 'b', undefined],
  [['a'], 'gone', undefined],
])('shows after the deletion of %j, with %s open, %s', (deleted, active, expected) => {
  expect(findRecordAfterDeletion(items, deleted, active)?.id).toBe(expected)
})

it('finds records by words of their title and source', () => {
  const record = { id: '1', title: 'Bread with rye', updatedAt: '', isPinned: false }
  const records = [{ ...record, source: { id: 'k', label: 'Kitchen' } }]
  expect(filterHistoryRecords(records, { text: 'kitchen BREAD' })).toHaveLength(1)
  expect(filterHistoryRecords(records, { text: 'bread', sourceId: 'other' })).toHaveLength(0)
})

import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'

import {
  calculateStats,
  extractPreferencesData,
  getAllClassificationKeys,
  loadClassification,
  normalizeType,
  saveClassification,
  type Classification,
  type ClassificationItem,
} from './classificationUtils.ts'

const item = (originalKey: string, more: Partial<ClassificationItem> = {}): ClassificationItem => ({
  originalKey,
  type: 'string',
  defaultValue: '',
  category: 'preferences',
  status: 'classified',
  ...more,
})

const classification: Classification = {
  metadata: {},
  classifications: {
    electronStore: { a: [item('a', { targetKey: 'x.a', children: [item('b', { targetKey: 'x.b' })] })] },
    redux: { settings: [item('late', { targetKey: 'x.b' }), item('empty', { children: [] }), item('bare')] },
    dexie: { topics: [item('table', { status: 'odd', targetKey: 'x.t' })] },
  },
}

it('takes one item a target key, where the key first appeared', () => {
  const { all, redux, electronStore } = extractPreferencesData(classification)
  expect(all.map((found) => found.fullPath)).toEqual(['redux/settings/late'])
  expect([redux, electronStore]).toEqual([all, []])
})

it('counts and names every item, groups included', () => {
  const { classifications } = classification
  expect(getAllClassificationKeys(classifications)).toEqual([
    'electronStore.a',
    'electronStore.a.b',
    'redux.settings.late',
    'redux.settings.empty',
    'redux.settings.bare',
    'dexie.table',
  ])
  expect(calculateStats(classifications)).toEqual({
    byStatus: { pending: 0, classified: 5, 'classified-deleted': 0, odd: 1 },
    byCategory: { preferences: 5 },
    total: 6,
  })
})

it.each([
  ['string | null', 'string'],
  ['null | undefined', 'null'],
  ['number[]', 'number'],
  ['unknown[]', 'array'],
  ['Record<string, number>', 'string'],
  ['Record<Key, Value>', 'object'],
  ['EntityTable<Note>', 'table'],
  [undefined, 'unknown'],
])('reduces the type %s to %s', (type, simple) => {
  expect(normalizeType(type)).toBe(simple)
})

it('keeps what it overwrites', () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const folder = mkdtempSync(join(tmpdir(), 'vorelith-classify-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  expect(() => loadClassification(folder)).toThrow('Classification file not found: ')
  saveClassification(classification, folder)
  expect(readdirSync(folder)).toEqual(['classification.json'])
  saveClassification({ metadata: {}, classifications: {} }, folder)
  const [backup = ''] = readdirSync(folder).filter((name) =>
    /^classification\.backup\.\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.json$/.test(name),
  )
  expect(JSON.parse(readFileSync(join(folder, backup), 'utf8'))).toEqual(classification)
  expect(loadClassification(folder).classifications).toEqual({})
})

import type { SpanEntity } from '@shared/ai/spanEntity'
import { expect, it } from 'vitest'

import { buildTraceRows, convertTime, formatTabData, resolveSpanModel } from './spans'

const span = (fields: Partial<SpanEntity>) =>
  ({ id: 'a', parentId: '', startTime: 0, endTime: 100, attributes: {}, events: [], ...fields }) as SpanEntity

it.each([
  [100_001, '100s'],
  [100_000, '100.0s'],
  [10_000, '10.00s'],
  [1000, '1000ms'],
  [10, '10.00ms'],
  [null, ''],
])('writes %s ms as %s', (ms, text) => expect(convertTime(ms)).toBe(text))

it('counts a span that goes on up to now, and leaves out what is folded', () => {
  const spans = [span({ endTime: null }), span({ id: 'b', parentId: 'a', startTime: 50, endTime: 100 })]
  const rows = buildTraceRows(spans, new Set(), 200)
  expect(rows.map(({ depth, duration, start, percent }) => [depth, duration, start, percent])).toEqual([
    [0, 200, 0, 100],
    [1, 50, 25, 25],
  ])
  expect(buildTraceRows(spans, new Set(['a']), 200)).toHaveLength(1)
})

it('shows why a span has failed in place of its outputs, and only real JSON as such', () => {
  const events = [{ name: 'exception', time: [0, 0], attributes: {}, droppedAttributesCount: 0 }] as const
  const tabs = [{ value: 'outputs', label: '', data: '[not JSON' }]
  const failed = span({ status: 'ERROR', events: [...events] as never })
  expect(formatTabData(failed, tabs, 'outputs').value).toContain('exception')
  expect(formatTabData(span({}), tabs, 'outputs')).toEqual({ value: '[not JSON', language: 'text' })
})

it.each([
  [
    { 'zs.model_id': 'mine::gpt-4o', 'ai.model.id': 'x' },
    { id: 'gpt-4o', providerId: 'mine' },
  ],
  [
    { 'zs.model_id': 'broken', 'ai.model.id': 'x', 'ai.model.provider': 'y' },
    { id: 'x', providerId: 'y' },
  ],
])('knows the model of %j', (attributes, model) => {
  expect(resolveSpanModel(span({ attributes, modelName: 'Name' }))).toEqual({ name: 'Name', ...model })
})

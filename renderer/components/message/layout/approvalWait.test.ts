import { expect, it } from 'vitest'

import { getApprovalWaitDurationMs } from './approvalWait'

it.each([
  [
    [
      [10, 20],
      [15, 30],
    ],
    20,
  ],
  [[[90]], 10],
  [
    [
      [-5, 5],
      [50, 60],
      [52, 55],
    ],
    15,
  ],
  [[], 0],
])('a run from 0 to 100 that waited %j did so for %i', (waits, expected) => {
  const spans = (waits as number[][]).map(([startedAt, completedAt], index) => ({
    id: String(index),
    kind: 'approval-wait',
    startedAt: startedAt!,
    completedAt,
  }))
  expect(getApprovalWaitDurationMs({ startedAt: 0, completedAt: 100, spans })).toBe(expected)
})

import { expect, it } from 'vitest'

import { buildLegacyViewModel, buildRuntimeViewModel, getMessageModelTokensPerSecond } from './performance'

const spansOf = ({ intervals }: ReturnType<typeof buildLegacyViewModel>) =>
  intervals.map(({ id, startedAt, completedAt }) => [id, startedAt, completedAt])

it('shows what was measured, and where nothing was', () => {
  const spans = [
    { id: 'tool', kind: 'tool-execution', toolName: 'search', startedAt: 2500, completedAt: 4000 },
    { id: 'nothing', kind: 'tool-execution', startedAt: 5000, completedAt: 5000 },
    { id: 'open', kind: 'approval', startedAt: 7000 },
  ]
  const record = { id: 'call', recordKind: 'invocation', createdAt: new Date(3000), timeCompletionMs: 2500 }
  const records = [{ ...record, createdAt: record.createdAt.toISOString() }] as never[]
  const running = buildRuntimeViewModel({ runtimeTiming: { startedAt: 1000, spans } }, records, 8000)
  expect(spansOf(running)).toEqual([
    ['call', 500, 3000],
    ['tool', 2500, 4000],
    ['open', 7000, 8000],
    ['other:0', 4000, 7000],
  ])
  expect(running.totalDurationMs).toBeUndefined()
})

it('reads the three durations of older messages', () => {
  const stats = { timeCompletionMs: 5000, timeFirstTokenMs: 1000, timeThinkingMs: 2000, outputTokens: 400 }
  expect(spansOf(buildLegacyViewModel(stats))).toEqual([
    ['legacy-reasoning-time', 0, 2000],
    ['legacy-text-generation', 2000, 5000],
  ])
  expect(getMessageModelTokensPerSecond(stats)).toBe(100)
  expect(buildLegacyViewModel({ timeCompletionMs: 0, outputTokens: 3 })).toEqual({ intervals: [] })
})

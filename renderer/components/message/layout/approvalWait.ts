import type { RuntimeTiming } from '@shared/data/message'

/** How long a finished run waited for its user. Questions that were open at the same time count once. */
export function getApprovalWaitDurationMs({ startedAt, completedAt, spans }: RuntimeTiming): number {
  if (completedAt === undefined) return 0
  const waits = spans.filter(({ kind }) => kind === 'approval-wait')
  let total = 0
  let countedUntil = startedAt
  for (const wait of waits.toSorted((a, b) => a.startedAt - b.startedAt)) {
    const end = Math.min(wait.completedAt ?? completedAt, completedAt)
    total += Math.max(0, end - Math.max(wait.startedAt, countedUntil))
    countedUntil = Math.max(countedUntil, end)
  }
  return total
}

import type { JobError, JobSnapshot } from '@shared/data/job'

import type { JobHandler } from './jobHandler'
import { cancelled, interrupted, unknownType } from './jobErrors'

type Settlement = { status: 'pending'; attempt: number } | { status: 'failed' | 'cancelled'; error: JobError }

/**
 * What becomes of a job that an earlier process has left, by the table in README.md; null: it goes on waiting.
 * `isSurplus`: there is a newer job of its type, and one is enough.
 */
export function settleLeftover(
  job: JobSnapshot,
  handler: JobHandler | undefined,
  isSurplus: boolean,
): Settlement | null {
  if (job.cancelRequested) return { status: 'cancelled', error: cancelled('Cancelled by user') }
  if (!handler) return { status: 'failed', error: unknownType(job.type) }
  if (isSurplus) return { status: 'cancelled', error: cancelled('A newer job has taken its place') }
  if (job.status !== 'running') return null
  // A quit puts such a job back by itself (see JobRunner), so here the program must have crashed.
  const attempt = job.attempt + 1
  const runsAgain = (handler.recovery ?? 'abandon') !== 'abandon' && attempt < Math.max(job.maxAttempts, 2)
  return runsAgain ? { status: 'pending', attempt } : { status: 'failed', error: interrupted() }
}

import { serializeError } from '@shared/ai/serializedError'
import type { DataParts } from '@shared/data/message'

import type { CompactionSink } from '../requests/AiRequest'

type Outcome = Pick<DataParts['compaction-anchor'], 'preTokens' | 'postTokens' | 'foldedCount'>

/** Says in the answer that older messages are being summarised, and how that has ended. */
export async function tellCompaction<Result>(
  sink: CompactionSink | undefined,
  signal: AbortSignal | undefined,
  work: () => Promise<{ result: Result; outcome: Outcome }>,
): Promise<Result> {
  const anchorId = `compaction-${crypto.randomUUID()}`
  const start = Date.now()
  const base = { phase: 'in-loop', startedAt: new Date(start).toISOString() } as const
  const end = () => ({ ...base, completedAt: new Date().toISOString(), durationMs: Date.now() - start })
  sink?.(anchorId, { ...base, status: 'compacting' })
  try {
    const { result, outcome } = await work()
    sink?.(anchorId, { ...end(), status: 'done', ...outcome })
    return result
  } catch (error) {
    const reason = signal?.aborted ? null : serializeError(error).message
    sink?.(anchorId, { ...end(), status: 'failed', ...(reason && { reason }) })
    throw error
  }
}

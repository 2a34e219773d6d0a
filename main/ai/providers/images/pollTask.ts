import { KnownError } from '@shared/errors/failureKinds'

import { pollingAborted, waitWithSignal } from './ImageTaskTransport'
import { ServiceError } from './requests'

const MAX_TRANSIENT_FAILURES = 10
/** Asking again changes nothing about these. */
const TERMINAL_STATUS_CODES: ReadonlySet<number> = new Set([400, 401, 402, 403, 404, 405, 410, 422])
const isTerminalHttpStatus = (status: number): boolean => TERMINAL_STATUS_CODES.has(status)

/** The service has given the task up. */
export class TaskFailedError extends Error {
  override readonly name: string = 'TaskFailedError'

  constructor(reason = 'Task failed') {
    super(reason)
  }
}

/**
 * Asks until the pictures are there. They are being made and paid for, so a hiccup of the network doesn't end it, only
 * ten in a row do.
 */
export async function pollTask<Answer>({
  query,
  pauseMs,
  maxAttempts = Infinity,
  signal,
}: {
  /** Undefined: the task is still at work. */
  query(): Promise<Answer | undefined>
  pauseMs(elapsed: number): number
  /** How often the task may be found at work. */
  maxAttempts?: number
  signal?: AbortSignal
}): Promise<Answer> {
  const start = Date.now()
  let failures = 0
  for (let attempts = 0; attempts < maxAttempts;) {
    if (signal?.aborted) throw pollingAborted()
    try {
      const answer = await query()
      if (answer !== undefined) return answer
      failures = 0
      attempts += 1
    } catch (error) {
      if (signal?.aborted || (error instanceof Error && error.name === 'AbortError')) throw pollingAborted()
      if (error instanceof TaskFailedError) throw error
      if (error instanceof ServiceError && isTerminalHttpStatus(error.statusCode)) throw error
      failures += 1
      if (failures === MAX_TRANSIENT_FAILURES) throw error
    }
    await waitWithSignal(pauseMs(Date.now() - start), signal)
  }
  throw new KnownError('too_slow', 'Task polling timeout')
}

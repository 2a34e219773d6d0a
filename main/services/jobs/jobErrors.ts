import { JOB_ERROR_CODES, type JobError } from '@shared/data/job'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { hideSecrets } from '@shared/utils/hideSecrets'

/** A request that can't be met; `code` is one of JOB_ERROR_CODES. */
export class JobManagerError extends Error {
  readonly code: string

  constructor(
    code: keyof typeof JOB_ERROR_CODES,
    message: string,
    readonly details: Record<string, unknown>,
  ) {
    super(message)
    this.code = JOB_ERROR_CODES[code]
  }
}

// ---- what a job keeps ---------------------------------------------------------------------------------

/** Services repeat the key that they refuse, and the database keeps what went wrong in clear. */
const errorOf =
  (code: keyof typeof JOB_ERROR_CODES, retryable: boolean) =>
  (message: string): JobError => ({ code: JOB_ERROR_CODES[code], message: hideSecrets(message), retryable })

export const cancelled = errorOf('CANCELLED', false)
export const timedOut = errorOf('TIMED_OUT', true)
export const threw = (thrown: unknown) => errorOf('HANDLER_THREW', true)(getErrorMessage(thrown))
export const interrupted = () =>
  errorOf('INTERRUPTED', true)('The application ended while the job was running')

export const describeUnknownType = (type: string) => `No handler registered for type "${type}"`
export const unknownType = (type: string) => errorOf('UNKNOWN_TYPE', false)(describeUnknownType(type))

export interface RetryPolicy {
  /** Runs, the first included. */
  maxAttempts: number
  backoff: 'exponential'
  baseDelayMs: number
  maxDelayMs: number
}

export const DEFAULT_RETRY_POLICY: RetryPolicy = {
  maxAttempts: 3,
  backoff: 'exponential',
  baseDelayMs: 1000,
  maxDelayMs: 30_000,
}

/** How long to wait after so many failures: the delay doubles with each. */
export const computeBackoff = ({ baseDelayMs, maxDelayMs }: RetryPolicy, failures: number): number =>
  Math.min(maxDelayMs, baseDelayMs * 2 ** (failures - 1))

import { loggerService } from './logger'

const logger = loggerService.withContext('latestReconciler')

interface LatestReconcilerOptions<Snapshot> {
  /** Name of the reconciler in the log. */
  name: string
  /** Returns the state that is wanted now. */
  getSnapshot: () => Snapshot | Promise<Snapshot>
  /** Whether the wanted state is already reached. */
  isSettled: (snapshot: Snapshot) => boolean
  apply: (snapshot: Snapshot) => void | Promise<void>
  /** Default: logs the error. `snapshot` is undefined when reading it has failed. */
  onError?: (error: unknown, snapshot: Snapshot | undefined) => void
}

export interface LatestReconciler {
  /** Reports a change. However often it is called, only the latest state counts. */
  request(): void
  /** Resolves when no more work is running, also after an error. */
  flush(): Promise<void>
  /** The failure since the last success, if any. */
  getLastError(): unknown
  dispose(): void
  readonly isDisposed: boolean
}

/** Keeps an external state in line with the wanted one: one step at a time, always towards the latest wanted state. */
export function createLatestReconciler<Snapshot>({
  name,
  getSnapshot,
  isSettled,
  apply,
  onError = (error) => logger.error(`[${name}] reconcile failed`, error),
}: LatestReconcilerOptions<Snapshot>): LatestReconciler {
  let isDirty = false
  let isDisposed = false
  let lastError: unknown
  let running: Promise<void> | undefined

  /** Runs a step. Returns whether another one must follow. */
  async function step(): Promise<boolean> {
    isDirty = false
    let snapshot: Snapshot | undefined
    try {
      snapshot = await getSnapshot()
      if (isDisposed || isDirty) return true
      if (isSettled(snapshot)) return false
      await apply(snapshot)
      lastError = undefined
      return true
    } catch (error) {
      lastError = error
      onError(error, snapshot)
      return false
    }
  }

  async function run(): Promise<void> {
    try {
      while (!isDisposed && ((await step()) || isDirty));
    } finally {
      running = undefined
    }
  }

  return {
    request() {
      if (isDisposed) return
      isDirty = true
      running ??= run()
    },
    flush: () => running ?? Promise.resolve(),
    getLastError: () => lastError,
    dispose() {
      isDisposed = true
    },
    get isDisposed() {
      return isDisposed
    },
  }
}

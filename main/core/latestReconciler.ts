import { loggerService } from './logger'

const logger = loggerService.withContext('latestReconciler')

interface LatestReconcilerOptions<Snapshot> {
  /** Names it in the log. */
  name: string
  /** What is wanted now. */
  getSnapshot: () => Snapshot | Promise<Snapshot>
  /** Whether nothing needs doing. */
  isSettled: (snapshot: Snapshot) => boolean
  apply: (snapshot: Snapshot) => void | Promise<void>
  /** Default: the log. Without a snapshot, reading it was what failed. */
  onError?: (error: unknown, snapshot: Snapshot | undefined) => void
}

export interface LatestReconciler {
  /** Something changed. However often that is said, only the latest state counts. */
  request(): void
  /** Resolves when nothing is being done any more, also after a failure. */
  flush(): Promise<void>
  /** The failure since the last success, if any. */
  getLastError(): unknown
  dispose(): void
  readonly isDisposed: boolean
}

/** Brings an outside state in line with the wanted one: one step at a time, always towards the newest wish. */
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

  /** Whether another step must follow. */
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

/** Waits for a promise until the signal aborts. The operation itself continues then, and its outcome is ignored. */
export async function raceWithAbort<Value>(operation: Promise<Value>, signal: AbortSignal): Promise<Value> {
  const aborted = Promise.withResolvers<never>()
  const abort = () => aborted.reject(signal.reason)
  signal.addEventListener('abort', abort)
  try {
    if (signal.aborted) abort()
    return await Promise.race([operation, aborted.promise])
  } finally {
    signal.removeEventListener('abort', abort)
  }
}

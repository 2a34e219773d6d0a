import useSWR from 'swr'

/** Reads what never changes: once for all who ask while the window lives. A failure stands until somebody new asks. */
export function useReadOnce<Value>(key: readonly string[] | undefined, read: () => Promise<Value>) {
  return useSWR<Value, Error>(key ?? null, read, {
    revalidateIfStale: false,
    revalidateOnFocus: false,
    revalidateOnReconnect: false,
    shouldRetryOnError: false,
  })
}

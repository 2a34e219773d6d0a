import { delay } from '@shared/utils/delay'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { isRecord } from '@shared/utils/isRecord'

/** A platform that wants more patience than this is asked no further. */
const LONGEST_PAUSE_MS = 5 * 60_000
const TIMEOUT_MS = 60_000

export interface PlatformAnswer {
  status: number
  ok: boolean
  headers: Headers
  /** The answer as JSON; nothing when it is none. */
  body: Record<string, unknown>
}

/**
 * Asks a platform, and asks again when it has had too many requests, after the time that it names. Addresses stay out of
 * what is thrown: they can hold a key.
 */
export async function platformFetch(
  url: string,
  { timeoutMs = TIMEOUT_MS, signal, ...init }: RequestInit & { timeoutMs?: number } = {},
): Promise<PlatformAnswer> {
  for (;;) {
    const limit = AbortSignal.timeout(timeoutMs)
    const signals = signal ? AbortSignal.any([signal, limit]) : limit
    let answer: PlatformAnswer
    try {
      const response = await fetch(url, { ...init, signal: signals })
      answer = {
        status: response.status,
        ok: response.ok,
        headers: response.headers,
        body: asRecord(await response.text()),
      }
    } catch (error) {
      signal?.throwIfAborted()
      const { cause } = error as Error
      throw new Error(`${new URL(url).host} can't be reached: ${getErrorMessage(cause ?? error)}`, { cause })
    }
    const pause = answer.status === 429 ? pauseOf(answer) : undefined
    if (pause === undefined || pause > LONGEST_PAUSE_MS) return answer
    await delay(pause, signal ?? undefined)
  }
}

function asRecord(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : {}
  } catch {
    return {} // Proxies answer with pages.
  }
}

/** Seconds, in the header or in the answer. */
function pauseOf({ headers, body }: PlatformAnswer): number {
  const { parameters } = body
  const seconds = [
    body['retry_after'],
    isRecord(parameters) ? parameters['retry_after'] : undefined,
    headers.get('retry-after'),
  ]
  const given = seconds.map((value) => (value == null ? NaN : Number(value))).find((value) => value >= 0)
  return (given ?? 1) * 1000
}

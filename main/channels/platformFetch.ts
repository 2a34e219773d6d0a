import { delay } from '@shared/utils/delay'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { t } from '../core/i18n'
import { timing } from './timing'

export const nobodyAt = (url: string): string => t('channels.unreachable', { host: new URL(url).host })

/** A platform that wants more patience than this is asked no further. */
const LONGEST_PAUSE_MS = 5 * 60_000
const TIMEOUT_MS = 60_000
/** With any other fault it may have arrived all the same. */
const NEVER_ARRIVED: ReadonlySet<string> = new Set([
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETUNREACH',
  'ENETDOWN',
  'EHOSTUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
  // A proxy that has no way to the platform itself.
  'UND_ERR_ABORTED',
  'UND_ERR_PRX_CONN',
])
/** Nobody stands behind the door of the platform. */
const AWAY_STATUSES: ReadonlySet<number> = new Set([502, 503])

export interface PlatformAnswer {
  status: number
  ok: boolean
  headers: Headers
  /** The answer as JSON; an empty object when it is none. */
  body: Record<string, unknown>
  /** False for the pages of proxies, for instance. */
  isJSON: boolean
}

/** An answer on which an agent has worked for minutes is not given up for a network that is away for a moment. */
export const DELIVERY_PATIENCE_MS = 10 * 60_000

interface PlatformRequest extends RequestInit {
  timeoutMs?: number
  /** So long is it tried again while the platform can't be reached at all, or says that it is away. */
  patienceMs?: number
  /** Asked twice the platform does it once all the same, so that a lost answer is no reason to give up. */
  isRepeatable?: boolean
}

/** How long somebody waits for it. */
export type Patience = Pick<PlatformRequest, 'signal' | 'patienceMs'>

/**
 * Asks a platform, and asks again when it has had too many requests, after the time that it names. Addresses stay out of
 * what is thrown: they can hold a key.
 */
export async function platformFetch(
  url: string,
  { timeoutMs = TIMEOUT_MS, patienceMs = 0, isRepeatable = false, signal, ...init }: PlatformRequest = {},
): Promise<PlatformAnswer> {
  const giveUpAt = Date.now() + patienceMs
  for (let attempt = 0; ; attempt += 1) {
    const usualPause = timing.reconnectMs[attempt] ?? timing.reconnectMs.at(-1)!
    const limit = AbortSignal.timeout(timeoutMs)
    const signals = signal ? AbortSignal.any([signal, limit]) : limit
    let answer: PlatformAnswer
    try {
      const response = await fetch(url, { ...init, signal: signals })
      answer = {
        status: response.status,
        ok: response.ok,
        headers: response.headers,
        ...readBody(await response.text()),
      }
    } catch (error) {
      signal?.throwIfAborted()
      const hasNeverArrived = isFromTheWay(error)
      if ((hasNeverArrived || isRepeatable) && Date.now() < giveUpAt) {
        await delay(usualPause, signal ?? undefined)
        continue
      }
      const { cause } = error as Error
      // What the network says then are calls and codes, and nothing new.
      const reason = hasNeverArrived ? '' : `: ${getErrorMessage(cause ?? error)}`
      throw new Error(`${nobodyAt(url)}${reason}`, { cause })
    }
    if (answer.ok && !answer.isJSON && answer.headers.get('content-type')?.startsWith('text/html')) {
      throw new Error(`${nobodyAt(url)}: a web page answers in its place`)
    }
    const isLost = AWAY_STATUSES.has(answer.status) || (isRepeatable && answer.status === 504)
    const isAway = isLost && Date.now() < giveUpAt
    const pause = answer.status === 429 ? pauseOf(answer) : isAway ? usualPause : undefined
    if (pause === undefined || pause > LONGEST_PAUSE_MS) return answer
    await delay(pause, signal ?? undefined)
  }
}

/** Whether the request has not left for the platform. */
function isFromTheWay(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { code = '' } = error as NodeJS.ErrnoException
  return NEVER_ARRIVED.has(code) || error.message.includes('before secure TLS') || isFromTheWay(error.cause)
}

function readBody(text: string): Pick<PlatformAnswer, 'body' | 'isJSON'> {
  const value = text ? parseJSON(text) : {}
  return { body: isRecord(value) ? value : {}, isJSON: value !== undefined }
}

/** Seconds, in the header or in the answer. */
function pauseOf({ headers, body }: PlatformAnswer): number {
  const { parameters } = body
  const seconds = [
    body['retry_after'],
    isRecord(parameters) ? parameters['retry_after'] : undefined,
    headers.get('retry-after'),
    headers.get('x-ogw-ratelimit-reset'),
  ]
  const given = seconds.map((value) => (value == null ? NaN : Number(value))).find((value) => value >= 0)
  return (given ?? 1) * 1000
}

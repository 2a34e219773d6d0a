import { randomUUID } from 'node:crypto'

import type { FetchFunction } from '@ai-sdk/provider-utils'

/**
 * Quor's proxy gives up on answers that take long to begin. It goes on working, though, and knows a repeated
 * request by its key, so asking once more gets the answer without paying for it twice.
 */
export const createQuorHardenedFetch =
  (send: FetchFunction): FetchFunction =>
  async (input, init) => {
    const id = createQuorRequestId()
    const headers = new Headers(init?.headers)
    headers.set('X-Client-Request-ID', id)
    headers.set('Idempotency-Key', id)
    const attempt = () => send(input, { ...init, headers })
    const isWanted = () => !init?.signal?.aborted

    let response: Response
    try {
      response = await attempt()
    } catch (error) {
      if (isWanted() && isRetryableQuorFetchError(error)) return attempt()
      throw error
    }
    if (!TIMED_OUT.has(response.status) || !isWanted()) return response
    await response.body?.cancel()
    return attempt()
  }

const TIMED_OUT = new Set([499, 524])
const createQuorRequestId = () => `quor-${randomUUID()}`

const LOST_CONNECTION = new Set([
  'ECONNRESET',
  'ECONNREFUSED',
  'EPIPE',
  'ETIMEDOUT',
  'EAI_AGAIN',
  'UND_ERR_SOCKET',
  'UND_ERR_CONNECT_TIMEOUT',
])

/** The connection was lost or never made; fetch says so in the cause of its error. */
const isRetryableQuorFetchError = (error: unknown): boolean =>
  error instanceof Error &&
  (LOST_CONNECTION.has(String((error as NodeJS.ErrnoException).code)) ||
    isRetryableQuorFetchError(error.cause))

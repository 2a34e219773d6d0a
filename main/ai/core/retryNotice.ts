import { APICallError } from '@ai-sdk/provider'

import { application } from '../../core/application'
import type { ProviderSettings } from '../providers/providerSettings'
import { hideKeys } from './hideKeys'
import { type AiPlugin, definePlugin } from './plugins'

/** As the SDK has them. */
const MAX_RETRIES = 2
const FIRST_DELAY_MS = 2000
const LONGEST_WISH_MS = 60_000

interface RetriedCall {
  chatId: string
  maxRetries?: number | undefined
  providerSettings?: ProviderSettings
}

/**
 * The SDK asks a busy service again by itself, but up to a minute later. This tells the chat what it waits for. Call `forget`
 * when the run is stopped.
 */
export function createRetryNotice({ chatId, maxRetries = MAX_RETRIES, providerSettings }: RetriedCall): {
  plugin: AiPlugin
  forget: () => void
} {
  const cache = application.get('CacheService')
  const key = `topic.api_retry.${chatId}` as const
  let attempt = 0
  const forget = () => {
    if (attempt > 0) cache.deleteShared(key)
    attempt = 0
  }
  const plugin = definePlugin({
    name: 'retry-notice',
    // What the SDK gets to see in the end.
    enforce: 'pre',
    configureContext: ({ middlewares }) =>
      void middlewares.push({
        specificationVersion: 'v4',
        async wrapStream({ doStream }) {
          try {
            const answer = await doStream()
            forget()
            return answer
          } catch (error) {
            if (!APICallError.isInstance(error) || !error.isRetryable || attempt === maxRetries) forget()
            else {
              attempt++
              cache.setShared(key, {
                status: 'retrying',
                startedAt: new Date().toISOString(),
                retryDelayMs: findDelay(error, attempt),
                attempt,
                maxRetries,
                errorCategory: hideKeys(error, providerSettings).message,
                errorStatus: error.statusCode,
              })
            }
            throw error
          }
        },
      }),
  })
  return { plugin, forget }
}

/** The wish of the service if it is reasonable, else twice as long each time. */
function findDelay({ responseHeaders }: APICallError, attempt: number): number {
  const headers = new Headers(responseHeaders)
  const [ms, after] = [headers.get('retry-after-ms'), headers.get('retry-after')]
  const seconds = Number.parseFloat(after ?? '')
  const wish = ms
    ? Number.parseFloat(ms)
    : after && !seconds
      ? Date.parse(after) - Date.now()
      : seconds * 1000
  return wish >= 0 && wish < LONGEST_WISH_MS ? wish : FIRST_DELAY_MS * 2 ** (attempt - 1)
}

import { application } from '../core/application'
import { loggerService } from '../core/logger'

const logger = loggerService.withContext('McpRuntimeService')

/** The same function, which answers a repeated question from memory for `ttl` milliseconds. */
export function withCache<Args extends unknown[], Value>(
  fn: (...args: Args) => Promise<Value>,
  getCacheKey: (...args: Args) => string,
  ttl: number,
  logPrefix: string,
): (...args: Args) => Promise<Value> {
  return async (...args) => {
    const cache = application.get('CacheService')
    const key = getCacheKey(...args)
    const known = cache.get<Value>(key)
    if (known) {
      logger.debug(`${logPrefix} loaded from cache`)
      return known
    }
    const start = performance.now()
    const value = await fn(...args)
    cache.set(key, value, ttl)
    logger.debug(`${logPrefix} cached`, { key, ttl, duration: Math.round(performance.now() - start) })
    return value
  }
}

import type Database from 'better-sqlite3'

import { SLOW_THRESHOLD_MS } from '../../core/diagnostics'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('DbService')

/** Logs the text of each query that takes too long. Its values stay out: the text has placeholders. */
export function reportSlowQueries(client: Database.Database): void {
  const prepare = client.prepare.bind(client)
  client.prepare = ((source: string) => {
    const statement = prepare(source)
    for (const method of ['run', 'get', 'all'] as const) {
      const execute = statement[method].bind(statement) as (...values: unknown[]) => unknown
      const timed = (...values: unknown[]) => {
        const started = performance.now()
        try {
          return execute(...values)
        } finally {
          const elapsed = performance.now() - started
          if (elapsed > SLOW_THRESHOLD_MS.dbQuery) {
            logger.info(`[Diagnostics/db] ${elapsed.toFixed(1)}ms ${source}`)
          }
        }
      }
      Object.assign(statement, { [method]: timed })
    }
    return statement
  }) as typeof client.prepare
}

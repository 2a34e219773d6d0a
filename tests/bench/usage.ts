import { rmSync } from 'node:fs'

import { DbService } from '@main/data/db/DbService'
import { aiUsageRecordService } from '@main/data/usage/AiUsageRecordService'

import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const DAY_MS = 24 * 60 * 60 * 1000
const DAYS = 730
const RECORDS = 1_000_000

const app = await testApp({ services: { DbService } })
process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))
app
  .get('DbService')
  .getDb()
  .$client.prepare(
    `with recursive n(i) as (select 1 union all select i + 1 from n where i < ${RECORDS})
    insert into ai_usage_record
      (id, request_id, record_kind, request_count, provider_id, model_id, modality, api_key_attribution,
       total_tokens, cost, cost_currency, cost_source, created_at)
    select 'u' || i, 'r' || i, 'invocation', 1, 'p' || (i % 5), 'm' || (i % 12), 'language', 'unknown',
       i % 9000, 0.01, 'USD', 'computed', ? - i * ${Math.floor((DAYS * DAY_MS) / RECORDS)}
    from n`,
  )
  .run(Date.now())

async function sum(from?: number): Promise<number> {
  const start = performance.now()
  await aiUsageRecordService.stats({ from, groupBy: 'model', metric: 'totalCost', limit: 6 })
  return performance.now() - start
}

export const benchmarks: Benchmark[] = [
  {
    name: 'costs of 30 days among a million requests',
    unit: 'ms',
    target: 500,
    run: () => sum(Date.now() - 30 * DAY_MS),
  },
  {
    name: 'costs of two years, the second time',
    unit: 'ms',
    target: 500,
    run: () => sum().then(() => sum()),
  },
]

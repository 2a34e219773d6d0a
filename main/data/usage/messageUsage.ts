import type { DataChangeEffect } from '@shared/data/api'
import {
  type AiUsageMessageRef,
  getGenerationMs,
  mergeMessageUsageProjection,
  type MessageUsageProjection,
} from '@shared/data/usage'
import { presentOrNone, withoutAbsent } from '@shared/utils/withoutAbsent'
import { and, eq, sql } from 'drizzle-orm'
import { isDeepStrictEqual } from 'node:util'

import { prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { agentSessionMessageTable, aiUsageRecordTable as records, messageTable } from '../db/schema'
import type { UsageRow } from './usageRows'

/** What a message shows of the records that point to it, as a part of its `stats`. */

export function rebuildMessageUsageProjectionTx(tx: Tx, { kind, id }: AiUsageMessageRef): boolean {
  const table = kind === 'chat' ? messageTable : agentSessionMessageTable
  const message = tx.select({ stats: table.stats }).from(table).where(eq(table.id, id)).get()
  if (!message) return false
  const stats = mergeMessageUsageProjection(message.stats, readProjection(tx, { kind, id }))
  if (isDeepStrictEqual(stats, message.stats ?? {})) return false
  tx.update(table).set({ stats }).where(eq(table.id, id)).run()
  return true
}

export function readProjection(db: DbOrTx, { kind, id }: AiUsageMessageRef): MessageUsageProjection {
  const rows = queries(db).ofMessage.all({ kind, id })
  if (rows.length === 0) return {}

  const sum = (valueOf: (row: UsageRow) => number | null | undefined): number | undefined => {
    const known = rows.flatMap((row) => valueOf(row) ?? [])
    return known.length > 0 ? known.reduce((total, value) => total + value, 0) : undefined
  }
  const requests = (test: (row: UsageRow) => boolean) => sum((row) => (test(row) ? row.requestCount : 0))
  const measured = rows.filter(
    (row) => row.modality === 'language' && row.outputTokens && getGenerationMs(row),
  )

  return withoutAbsent({
    inputTokens: sum((row) => row.inputTokens),
    outputTokens: sum((row) => row.outputTokens),
    totalTokens: sum(({ totalTokens, inputTokens, outputTokens }) => {
      if (totalTokens !== null || (inputTokens === null && outputTokens === null)) return totalTokens
      return (inputTokens ?? 0) + (outputTokens ?? 0)
    }),
    inputTokenDetails: presentOrNone({
      noCacheTokens: sum((row) => row.noCacheTokens),
      cacheReadTokens: sum((row) => row.cacheReadTokens),
      cacheWriteTokens: sum((row) => row.cacheWriteTokens),
    }),
    outputTokenDetails: presentOrNone({ reasoningTokens: sum((row) => row.reasoningTokens) }),
    requestCount: requests(() => true),
    estimatedRequestCount: requests((row) => row.recordKind === 'legacy-aggregate'),
    unpricedRequestCount: requests((row) => row.cost === null),
    costs: sumCosts(rows),
    providerPerformance:
      measured.length > 0
        ? {
            measuredOutputTokens: measured.reduce((total, row) => total + row.outputTokens!, 0),
            generationDurationMs: measured.reduce((total, row) => total + getGenerationMs(row)!, 0),
          }
        : undefined,
  })
}

function sumCosts(rows: readonly UsageRow[]): MessageUsageProjection['costs'] {
  const costs = new Map<string, NonNullable<MessageUsageProjection['costs']>[number]>()
  for (const { cost, costCurrency: currency, costSource, requestCount } of rows) {
    if (cost === null || currency === null) continue
    const entry = costs.get(currency) ?? {
      currency,
      amount: 0,
      providerReportedRequestCount: 0,
      computedRequestCount: 0,
    }
    entry.amount += cost
    if (costSource === 'provider') entry.providerReportedRequestCount += requestCount
    else entry.computedRequestCount += requestCount
    costs.set(currency, entry)
  }
  return costs.size > 0 ? [...costs.values()] : undefined
}

/** Where the messages are shown; one that is gone is shown nowhere. */
export function messageReadModelEffects(db: DbOrTx, refs: readonly AiUsageMessageRef[]): DataChangeEffect[] {
  return refs.flatMap(({ kind, id }): DataChangeEffect[] => {
    const entityIds = [id]
    if (kind === 'chat') {
      const params = queries(db).topicOf.get({ id })
      if (!params) return []
      return [
        { endpoint: '/topics/:topicId/messages', params, kind: 'projection', entityIds },
        { endpoint: '/messages/:id', entityIds },
      ]
    }
    const params = queries(db).sessionOf.get({ id })
    if (!params) return []
    return [
      { endpoint: '/agent-sessions/:sessionId/messages', params, kind: 'projection', entityIds },
      { endpoint: '/agent-sessions/:sessionId/messages/:messageId', params, entityIds },
    ]
  })
}

const queries = prepareOnce((db) => ({
  ofMessage: db
    .select()
    .from(records)
    .where(
      and(eq(records.messageKind, sql.placeholder('kind')), eq(records.messageId, sql.placeholder('id'))),
    )
    .prepare(),
  topicOf: db
    .select({ topicId: messageTable.topicId })
    .from(messageTable)
    .where(eq(messageTable.id, sql.placeholder('id')))
    .prepare(),
  sessionOf: db
    .select({ sessionId: agentSessionMessageTable.sessionId })
    .from(agentSessionMessageTable)
    .where(eq(agentSessionMessageTable.id, sql.placeholder('id')))
    .prepare(),
}))

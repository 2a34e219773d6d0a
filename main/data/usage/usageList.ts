import type { CursorPage, QueryOf } from '@shared/data/api/define'
import type { usageApi } from '@shared/data/api/usage'
import type { AiUsageRecord } from '@shared/data/usage'
import { and, asc, desc, eq, gt, gte, isNull, lt, or, type SQL, sql } from 'drizzle-orm'
import { z } from 'zod'

import { loggerService } from '../../core/logger'
import { shareThread } from '../../core/shareThread'
import { isOneOf } from '../db/dataSource'
import type { Db } from '../db/DbService'
import { cutPage, encodeCursor, keysetOrdering, parseCursor, parseNumberKey } from '../db/keysetCursor'
import { aiUsageRecordTable as records } from '../db/schema'
import { rowToRecord, type UsageRow } from './usageRows'
import { totalTokensOf, withinRange } from './usageStatistics'

const logger = loggerService.withContext('DataApi:AiUsageRecordCursor')

const DEFAULT_PAGE_SIZE = 50
const MAX_PAGE_SIZE = 200

export type UsageListQuery = Partial<NonNullable<QueryOf<(typeof usageApi)['/ai-usage-records']['GET']>>>

export async function listUsageRecords(db: Db, query: UsageListQuery): Promise<CursorPage<AiUsageRecord>> {
  const { sortBy = 'createdAt', sortOrder = 'desc', cursor, messageKind, messageId } = query
  const limit = Math.min(query.limit ?? DEFAULT_PAGE_SIZE, MAX_PAGE_SIZE)
  const sort =
    sortBy === 'createdAt' ? sortByTime(sortOrder, cursor) : sortByMetric(sortBy, sortOrder, cursor)
  const isAsked = and(
    withinRange(query),
    messageKind && eq(records.messageKind, messageKind),
    messageId === undefined ? undefined : eq(records.messageId, messageId),
    sort.after,
  )
  const isOrdered = sortBy === 'createdAt' || messageId !== undefined
  const rows = db
    .select({ record: records, key: sort.key })
    .from(records)
    .where(isOrdered ? isAsked : isOneOf(records.id, await findFirst(db, sort, isAsked, limit + 1)))
    .orderBy(...sort.orderBy)
    .limit(limit + 1)
    .all()
  const { page, last } = cutPage(rows, limit)
  return {
    items: page.map(({ record }) => rowToRecord(record)),
    ...(last && { nextCursor: sort.cursorOf(last.key, last.record) }),
  }
}

type SortOrder = 'asc' | 'desc'
interface Sort {
  key: SQL<number | null>
  after: SQL | undefined
  orderBy: SQL[]
  cursorOf(key: number | null, row: UsageRow): string
}

function sortByTime(order: SortOrder, cursor: string | undefined): Sort {
  const { where, orderBy } = keysetOrdering<number>(records.createdAt, records.id, {
    major: order,
    tie: 'asc',
  })
  const place = parseCursor(cursor, parseNumberKey)
  return {
    key: sql`${records.createdAt}`,
    after: place ? where(place) : undefined,
    orderBy,
    cursorOf: (_, row) => encodeCursor(row.createdAt, row.id),
  }
}

const RECORDS_AT_ONCE = 4_000

/**
 * No index knows the order of these values, and there can be many thousand records: the first of each stretch of time
 * are looked for by themselves, and others have their turn in between.
 */
async function findFirst(db: Db, sort: Sort, isAsked: SQL | undefined, count: number): Promise<string[]> {
  const found: string[] = []
  for (let begin = 0; ; await shareThread()) {
    const next = db
      .select({ createdAt: records.createdAt })
      .from(records)
      .where(gte(records.createdAt, begin))
      .orderBy(asc(records.createdAt))
      .limit(1)
      .offset(RECORDS_AT_ONCE)
      .get()
    // Where so many were made at the same moment, they are looked at together.
    const end = next && Math.max(next.createdAt, begin + 1)
    const isNear = and(
      gte(records.createdAt, begin),
      end === undefined ? undefined : lt(records.createdAt, end),
    )
    const rows = db
      .select({ id: records.id })
      .from(records)
      .where(and(isNear, isAsked))
      .orderBy(...sort.orderBy)
      .limit(count)
      .all()
    found.push(...rows.map(({ id }) => id))
    if (end === undefined) return found
    begin = end
  }
}

const generationMs = sql`case
  when ${records.timeFirstTokenMs} < ${records.timeCompletionMs}
  then ${records.timeCompletionMs} - ${records.timeFirstTokenMs}
  else ${records.timeCompletionMs} end`

const METRICS = {
  totalTokens: totalTokensOf,
  cost: sql<number | null>`${records.cost}`,
  timeFirstTokenMs: sql<number | null>`${records.timeFirstTokenMs}`,
  tokensPerSecond: sql<number | null>`case
    when ${records.outputTokens} > 0 and ${records.timeCompletionMs} > 0
    then ${records.outputTokens} * 1000.0 / (${generationMs}) end`,
}

const MetricCursorSchema = z.tuple([z.number().nullable(), z.number(), z.string().min(1)])

/** Records without a value come last in both directions; among equals the newest is first. */
function sortByMetric(metric: keyof typeof METRICS, order: SortOrder, cursor: string | undefined): Sort {
  const key = METRICS[metric]
  const place = cursor === undefined ? undefined : parseMetricCursor(cursor)
  return {
    key,
    after: place && afterPlace(key, order, place),
    orderBy: [
      sql`${key} is null`,
      order === 'asc' ? asc(key) : desc(key),
      desc(records.createdAt),
      asc(records.id),
    ],
    cursorOf: (value, row) => encodeURIComponent(JSON.stringify([value, row.createdAt, row.id])),
  }
}

function afterPlace(
  key: SQL<number | null>,
  order: SortOrder,
  [value, createdAt, id]: z.infer<typeof MetricCursorSchema>,
): SQL | undefined {
  const later = or(
    lt(records.createdAt, createdAt),
    and(eq(records.createdAt, createdAt), gt(records.id, id)),
  )
  if (value === null) return and(isNull(key), later)
  return or(isNull(key), order === 'asc' ? gt(key, value) : lt(key, value), and(eq(key, value), later))
}

function parseMetricCursor(cursor: string): z.infer<typeof MetricCursorSchema> | undefined {
  try {
    return MetricCursorSchema.parse(JSON.parse(decodeURIComponent(cursor)))
  } catch {
    // Someone else's text, so the list begins anew.
    logger.warn('decodeCursor: cursor unparseable, falling back to first page', {
      cursor,
      context: 'ai-usage-record',
    })
    return undefined
  }
}

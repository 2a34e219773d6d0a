import { z } from 'zod'

import type { AiUsageRecord, UsageStatistics, UsageTimelinePoint } from '../usage'
import { answer, type ApiTable, type CursorPage } from './define'

/** Time range in milliseconds since 1970, both ends included; an absent end is open. */
const range = { from: z.number().optional(), to: z.number().optional() }

const statistics = {
  ...range,
  /** Absent: totals only. */
  groupBy: z.enum(['provider', 'apiKey', 'model', 'source']).optional(),
  metric: z.enum(['totalCost', 'totalTokens', 'requestCount']).default('totalTokens'),
  /** Absent: the currency in which most requests were priced. */
  currency: z.string().min(1).optional(),
  /** Number of groups that are listed one by one; the rest is summed up. */
  limit: z.int().positive().max(100).default(10),
}

export const usageApi = {
  '/ai-usage-records': {
    GET: {
      query: z.object({
        ...range,
        messageKind: z.enum(['chat', 'agent-session']).optional(),
        messageId: z.string().optional(),
        sortBy: z
          .enum(['createdAt', 'totalTokens', 'cost', 'timeFirstTokenMs', 'tokensPerSecond'])
          .default('createdAt'),
        sortOrder: z.enum(['asc', 'desc']).default('desc'),
        limit: z.int().positive().optional(),
        cursor: z.string().optional(),
      }),
      response: answer<CursorPage<AiUsageRecord>>(),
    },
  },
  '/ai-usage-records/stats': {
    GET: { query: z.object(statistics), response: answer<UsageStatistics>() },
  },
  '/ai-usage-records/timeline': {
    GET: { query: z.object(statistics), response: answer<UsageTimelinePoint[]>() },
  },
} satisfies ApiTable

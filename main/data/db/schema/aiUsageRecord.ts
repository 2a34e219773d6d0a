import type { AiUsagePricingSnapshot } from '@shared/data/usage/pricing'
import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'

import { createTimestamp, json, uuidPrimaryKeyOrdered } from '../columns'

/** One request to a model. It outlives the message, provider and model that it names. */
export const aiUsageRecordTable = sqliteTable(
  'ai_usage_record',
  {
    id: uuidPrimaryKeyOrdered(),
    requestId: text().notNull(),
    recordKind: text({ enum: ['invocation', 'legacy-aggregate'] }).notNull(),
    requestCount: integer().notNull(),
    messageKind: text({ enum: ['chat', 'agent-session'] }),
    messageId: text(),
    providerId: text(),
    providerName: text(),
    modelId: text(),
    modelName: text(),
    sourceType: text(),
    sourceId: text(),
    sourceName: text(),
    sourceIcon: text(),
    modality: text({ enum: ['language', 'image', 'embedding', 'rerank'] }).notNull(),
    apiKeyId: text(),
    apiKeyLabel: text(),
    apiKeyMasked: text(),
    apiKeyAttribution: text({ enum: ['explicit', 'matched', 'unknown', 'auth'] }).notNull(),
    authMethod: text(),
    inputTokens: integer(),
    outputTokens: integer(),
    totalTokens: integer(),
    reasoningTokens: integer(),
    noCacheTokens: integer(),
    cacheReadTokens: integer(),
    cacheWriteTokens: integer(),
    imageCount: integer(),
    cost: real(),
    costCurrency: text(),
    costSource: text({ enum: ['provider', 'computed'] }),
    costBreakdown: json<Record<string, number>>(),
    pricingSnapshot: json<AiUsagePricingSnapshot>(),
    timeFirstTokenMs: integer(),
    timeCompletionMs: integer(),
    timeThinkingMs: integer(),
    createdAt: integer().notNull().$defaultFn(createTimestamp),
  },
  (t) => [
    uniqueIndex('ai_usage_record_request_id_unique').on(t.requestId),
    index('ai_usage_record_message_idx').on(t.messageKind, t.messageId),
    index('ai_usage_record_created_at_idx').on(t.createdAt, t.id),
  ],
)

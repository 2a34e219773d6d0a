import type { MessageSnapshot, MessageStats } from '@shared/data/message'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'
import type { LegacyUsage } from '@shared/data/usage'
import { and, count, eq, gt, isNotNull } from 'drizzle-orm'

import { agentSessionMessageTable, aiUsageRecordTable, messageTable } from '../../db/schema'
import { AiUsageRecordService } from '../../usage/AiUsageRecordService'
import type { MigrationContext, Migrator } from '../types'
import { writeTogether } from '../writeEach'

const TABLES = { chat: messageTable, 'agent-session': agentSessionMessageTable }
type MessageKind = keyof typeof TABLES

const BATCH_SIZE = 500

/**
 * The earlier generation kept tokens and costs with the messages alone. Each answer that tells of some gets one record, which
 * stands for all calls of models behind it. Runs once all messages are there.
 */
export class AiUsageRecordMigrator implements Migrator {
  readonly id = 'ai_usage_record'
  private found = 0

  async prepare(context: MigrationContext): Promise<number> {
    for (const batch of readUsage(context)) {
      this.found += batch.length
      await context.progress(0)
    }
    return this.found
  }

  async execute(context: MigrationContext): Promise<void> {
    const records = new AiUsageRecordService(context.database)
    let done = 0
    for (const batch of readUsage(context)) {
      writeTogether(context, batch, {
        nameOf: ({ source }) => source?.name ?? '',
        write: (tx, usage) => void records.recordLegacyAggregatesTx(tx, [usage]),
      })
      done += batch.length
      await context.progress(done / this.found)
    }
  }

  validate({ database }: MigrationContext): number {
    return database.getDb().select({ count: count() }).from(aiUsageRecordTable).get()!.count
  }
}

/** A few answers at a time, since nobody knows how many there are. */
function* readUsage({ database }: MigrationContext): Generator<LegacyUsage[]> {
  for (const kind of ['chat', 'agent-session'] as const) {
    const table = TABLES[kind]
    const { id, role, stats } = table
    for (let after = ''; ;) {
      const answers = database
        .getDb()
        .select({
          id,
          modelId: table.modelId,
          messageSnapshot: table.messageSnapshot,
          stats,
          createdAt: table.createdAt,
        })
        .from(table)
        .where(and(eq(role, 'assistant'), isNotNull(stats), gt(id, after)))
        .orderBy(id)
        .limit(BATCH_SIZE)
        .all()
      if (answers.length === 0) break
      after = answers.at(-1)!.id
      yield answers.flatMap((answer) => toLegacyAggregate(answer, kind) ?? [])
    }
  }
}

interface Answer {
  id: string
  modelId: string | null
  messageSnapshot: MessageSnapshot | null
  stats: MessageStats | null
  createdAt: number
}

function toLegacyAggregate(answer: Answer, kind: MessageKind): LegacyUsage | undefined {
  const { id, messageSnapshot: author, createdAt } = answer
  const stats = answer.stats ?? {}
  const { inputTokens, outputTokens, totalTokens, inputTokenDetails, costs = [] } = stats
  const reasoningTokens = stats.outputTokenDetails?.reasoningTokens
  const usage = { inputTokens, outputTokens, totalTokens, reasoningTokens, ...inputTokenDetails }
  const [cost] = costs
  if (!cost && Object.values(usage).every((tokens) => tokens === undefined)) return undefined
  return {
    requestId: `legacy:${kind}:${id}`,
    requestCount: Math.max(1, stats.estimatedRequestCount ?? stats.requestCount ?? 1),
    messageRef: { kind, id },
    ...resolveLegacyModel(answer),
    source: author?.id
      ? {
          type: kind === 'chat' ? 'assistant' : 'agent',
          id: author.id,
          name: author.name,
          icon: author.emoji,
        }
      : null,
    usage,
    ...(cost && { cost: { amount: cost.amount, currency: cost.currency, source: 'provider' } }),
    createdAt,
  }
}

/** As the answer itself names it, since the model may be gone. */
function resolveLegacyModel({ messageSnapshot, modelId }: Answer) {
  const model = messageSnapshot?.model
  if (model) return { providerId: model.provider, modelId: model.id, modelName: model.name || model.id }
  return isUniqueModelId(modelId) ? parseUniqueModelId(modelId) : { modelId }
}

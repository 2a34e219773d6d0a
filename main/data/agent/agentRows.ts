import type { Agent, AgentConfiguration } from '@shared/data/agent'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import { eq, isNull, sql } from 'drizzle-orm'

import { prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { readLinks, selectLinks } from '../db/links'
import { nullsToUndefined, timesOf, uniqueTime } from '../db/rows'
import { agentKnowledgeBaseTable, agentMcpServerTable, agentTable } from '../db/schema'
import { modelService } from '../model/ModelService'

/** How agents are read, with the names of their models and their links to servers and knowledge bases. */

export type AgentRow = typeof agentTable.$inferSelect

export const configurationOf = (row: Pick<AgentRow, 'configuration'>) =>
  row.configuration as AgentConfiguration | null

export const isLiveAgent = isNull(agentTable.deletedAt)

export function findAgentRow(db: DbOrTx, id: string, { includeDeleted = false } = {}): AgentRow | undefined {
  const row = queries(db).byId.get({ id })
  return row?.deletedAt === null || includeDeleted ? row : undefined
}

export function assertActiveAgentTx(db: DbOrTx, id: string): void {
  if (!findAgentRow(db, id)) throw DataApiErrorFactory.notFound('Agent', id)
}

export function toAgents(db: DbOrTx, rows: readonly AgentRow[]): Agent[] {
  const ids = rows.map((row) => row.id)
  const mcps = readLinks(queries(db).mcps, ids)
  const knowledgeBaseIds = readLinks(queries(db).knowledgeBases, ids)
  const modelNames = modelService.getNamesByUniqueIdsTx(
    db,
    rows.flatMap((row) => row.model ?? []),
  )
  return rows.map((row) => ({
    ...nullsToUndefined(row),
    // The former name of the same program.
    type: row.type === 'zentri-claw' ? 'claude-code' : row.type,
    model: row.model,
    configuration: configurationOf(row) ?? undefined,
    modelName: modelNames.get(row.model ?? '') ?? null,
    mcps: mcps.get(row.id)!,
    knowledgeBaseIds: knowledgeBaseIds.get(row.id)!,
    ...timesOf(row),
  }))
}

/** Makes the links equal to the lists; a missing list leaves its links alone. */
export function replaceAgentLinksTx(
  tx: Tx,
  agentId: string,
  { mcps, knowledgeBaseIds }: { mcps?: string[]; knowledgeBaseIds?: string[] },
): void {
  // Their times keep the order in which the links were given.
  if (mcps) {
    tx.delete(agentMcpServerTable).where(eq(agentMcpServerTable.agentId, agentId)).run()
    for (const mcpServerId of new Set(mcps)) {
      tx.insert(agentMcpServerTable).values({ agentId, mcpServerId, createdAt: uniqueTime() }).run()
    }
  }
  if (knowledgeBaseIds) {
    tx.delete(agentKnowledgeBaseTable).where(eq(agentKnowledgeBaseTable.agentId, agentId)).run()
    for (const knowledgeBaseId of new Set(knowledgeBaseIds)) {
      tx.insert(agentKnowledgeBaseTable).values({ agentId, knowledgeBaseId, createdAt: uniqueTime() }).run()
    }
  }
}

const queries = prepareOnce((db) => {
  return {
    byId: db
      .select()
      .from(agentTable)
      .where(eq(agentTable.id, sql.placeholder('id')))
      .prepare(),
    mcps: selectLinks(db, {
      owner: agentMcpServerTable.agentId,
      linked: agentMcpServerTable.mcpServerId,
      createdAt: agentMcpServerTable.createdAt,
    }),
    knowledgeBases: selectLinks(db, {
      owner: agentKnowledgeBaseTable.agentId,
      linked: agentKnowledgeBaseTable.knowledgeBaseId,
      createdAt: agentKnowledgeBaseTable.createdAt,
    }),
  }
})

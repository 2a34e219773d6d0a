import type { Agent, AgentConfiguration } from '@shared/data/agent'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import { eq, isNull, sql } from 'drizzle-orm'

import { idList, isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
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
  const mcps = fetchMcpsForAgents(db, ids)
  const knowledgeBaseIds = fetchKnowledgeBasesForAgents(db, ids)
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
    mcps: mcps.get(row.id) ?? [],
    knowledgeBaseIds: knowledgeBaseIds.get(row.id) ?? [],
    ...timesOf(row),
  }))
}

/** By agent, in the order in which the links were given. */
const fetchMcpsForAgents = (db: DbOrTx, agentIds: readonly string[]): Map<string, string[]> =>
  groupLinks(queries(db).mcps.all({ ids: idList(agentIds) }))

const fetchKnowledgeBasesForAgents = (db: DbOrTx, agentIds: readonly string[]): Map<string, string[]> =>
  groupLinks(queries(db).knowledgeBases.all({ ids: idList(agentIds) }))

function groupLinks(links: { agentId: string; id: string }[]): Map<string, string[]> {
  const groups = Map.groupBy(links, (link) => link.agentId)
  return new Map([...groups].map(([agentId, ofAgent]) => [agentId, ofAgent.map((link) => link.id)]))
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
  const ids = sql.placeholder('ids')
  return {
    byId: db
      .select()
      .from(agentTable)
      .where(eq(agentTable.id, sql.placeholder('id')))
      .prepare(),
    mcps: db
      .select({ agentId: agentMcpServerTable.agentId, id: agentMcpServerTable.mcpServerId })
      .from(agentMcpServerTable)
      .where(isOneOf(agentMcpServerTable.agentId, ids))
      .orderBy(agentMcpServerTable.createdAt)
      .prepare(),
    knowledgeBases: db
      .select({ agentId: agentKnowledgeBaseTable.agentId, id: agentKnowledgeBaseTable.knowledgeBaseId })
      .from(agentKnowledgeBaseTable)
      .where(isOneOf(agentKnowledgeBaseTable.agentId, ids))
      .orderBy(agentKnowledgeBaseTable.createdAt, agentKnowledgeBaseTable.knowledgeBaseId)
      .prepare(),
  }
})

import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Assistant } from '@shared/data/assistant'
import { and, eq, isNull, sql } from 'drizzle-orm'

import { idList, isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { timesOf, uniqueTime } from '../db/rows'
import { assistantKnowledgeBaseTable, assistantMcpServerTable, assistantTable } from '../db/schema'
import { modelService } from '../model/ModelService'

/** How assistants are read, with the names of their models and their links to servers and knowledge bases. */

export type AssistantRow = typeof assistantTable.$inferSelect

/** A deleted assistant keeps its row, for the topics that it leaves behind, but counts as absent. */
export const isLiveAssistant = isNull(assistantTable.deletedAt)

export function getAssistantRow(db: DbOrTx, id: string, { includeDeleted = false } = {}): AssistantRow {
  const row = queries(db).byId.get({ id })
  if (!row || (row.deletedAt !== null && !includeDeleted)) throw DataApiErrorFactory.notFound('Assistant', id)
  return row
}

export function assertActiveAssistantTx(db: DbOrTx, id: string): void {
  getAssistantRow(db, id)
}

export function toAssistants(db: DbOrTx, rows: readonly AssistantRow[]): Assistant[] {
  const relations = getRelationIdsByAssistantIds(
    db,
    rows.map((row) => row.id),
  )
  const modelNames = modelService.getNamesByUniqueIdsTx(
    db,
    rows.flatMap((row) => row.modelId ?? []),
  )
  return rows.map((row) => ({
    id: row.id,
    name: row.name,
    prompt: row.prompt,
    emoji: row.emoji,
    description: row.description,
    settings: row.settings,
    modelId: row.modelId,
    modelName: modelNames.get(row.modelId ?? '') ?? null,
    groupId: row.groupId,
    orderKey: row.orderKey,
    ...relations.get(row.id)!,
    ...timesOf(row),
    ...(row.deletedAt !== null && { deletedAt: row.deletedAt }),
  }))
}

export interface AssistantRelations {
  mcpServerIds: string[]
  knowledgeBaseIds: string[]
}

/** Every given assistant has its lists, in the order in which the links were given. */
function getRelationIdsByAssistantIds(
  db: DbOrTx,
  assistantIds: readonly string[],
): Map<string, AssistantRelations> {
  const relations = new Map<string, AssistantRelations>(
    assistantIds.map((id) => [id, { mcpServerIds: [], knowledgeBaseIds: [] }]),
  )
  const ids = idList(assistantIds)
  const { mcpServers, knowledgeBases } = queries(db)
  for (const { assistantId, id } of mcpServers.all({ ids })) relations.get(assistantId)!.mcpServerIds.push(id)
  for (const { assistantId, id } of knowledgeBases.all({ ids })) {
    relations.get(assistantId)!.knowledgeBaseIds.push(id)
  }
  return relations
}

/** Makes the links equal to the lists; a missing list leaves its links alone. */
export function syncRelationsTx(
  tx: Tx,
  assistantId: string,
  { mcpServerIds, knowledgeBaseIds }: Partial<AssistantRelations>,
): void {
  const linked = getRelationIdsByAssistantIds(tx, [assistantId]).get(assistantId)!
  const servers = assistantMcpServerTable
  syncLinks(linked.mcpServerIds, mcpServerIds, {
    remove: (ids) =>
      tx.delete(servers).where(and(eq(servers.assistantId, assistantId), isOneOf(servers.mcpServerId, ids))),
    add: (mcpServerId, createdAt) => tx.insert(servers).values({ assistantId, mcpServerId, createdAt }),
  })
  const bases = assistantKnowledgeBaseTable
  syncLinks(linked.knowledgeBaseIds, knowledgeBaseIds, {
    remove: (ids) =>
      tx.delete(bases).where(and(eq(bases.assistantId, assistantId), isOneOf(bases.knowledgeBaseId, ids))),
    add: (knowledgeBaseId, createdAt) => tx.insert(bases).values({ assistantId, knowledgeBaseId, createdAt }),
  })
}

interface Links {
  remove(ids: string[]): { run(): unknown }
  add(id: string, createdAt: number): { run(): unknown }
}

function syncLinks(linked: string[], wanted: string[] | undefined, links: Links): void {
  if (!wanted) return
  const removed = linked.filter((id) => !wanted.includes(id))
  if (removed.length > 0) links.remove(removed).run()
  const added = [...new Set(wanted)].filter((id) => !linked.includes(id))
  // Their times keep the order in which the links were given.
  for (const id of added) links.add(id, uniqueTime()).run()
}

const queries = prepareOnce((db) => {
  const ids = sql.placeholder('ids')
  return {
    byId: db
      .select()
      .from(assistantTable)
      .where(eq(assistantTable.id, sql.placeholder('id')))
      .prepare(),
    mcpServers: db
      .select({ assistantId: assistantMcpServerTable.assistantId, id: assistantMcpServerTable.mcpServerId })
      .from(assistantMcpServerTable)
      .where(isOneOf(assistantMcpServerTable.assistantId, ids))
      .orderBy(assistantMcpServerTable.createdAt)
      .prepare(),
    knowledgeBases: db
      .select({
        assistantId: assistantKnowledgeBaseTable.assistantId,
        id: assistantKnowledgeBaseTable.knowledgeBaseId,
      })
      .from(assistantKnowledgeBaseTable)
      .where(isOneOf(assistantKnowledgeBaseTable.assistantId, ids))
      .orderBy(assistantKnowledgeBaseTable.createdAt)
      .prepare(),
  }
})

import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Assistant } from '@shared/data/assistant'
import { and, eq, isNull, sql } from 'drizzle-orm'

import { isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { type LinkQuery, readLinks, selectLinks } from '../db/links'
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
  const ids = rows.map((row) => row.id)
  const mcpServerIds = readLinks(queries(db).mcpServers, ids)
  const knowledgeBaseIds = readLinks(queries(db).knowledgeBases, ids)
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
    mcpServerIds: mcpServerIds.get(row.id)!,
    knowledgeBaseIds: knowledgeBaseIds.get(row.id)!,
    ...timesOf(row),
    ...(row.deletedAt !== null && { deletedAt: row.deletedAt }),
  }))
}

export interface AssistantRelations {
  mcpServerIds: string[]
  knowledgeBaseIds: string[]
}

/** Makes the links equal to the lists; a missing list leaves its links alone. */
export function syncRelationsTx(
  tx: Tx,
  assistantId: string,
  { mcpServerIds, knowledgeBaseIds }: Partial<AssistantRelations>,
): void {
  const readLinked = (query: LinkQuery) => readLinks(query, [assistantId]).get(assistantId)!
  const servers = assistantMcpServerTable
  syncLinks(readLinked(queries(tx).mcpServers), mcpServerIds, {
    remove: (ids) =>
      tx.delete(servers).where(and(eq(servers.assistantId, assistantId), isOneOf(servers.mcpServerId, ids))),
    add: (mcpServerId, createdAt) => tx.insert(servers).values({ assistantId, mcpServerId, createdAt }),
  })
  const bases = assistantKnowledgeBaseTable
  syncLinks(readLinked(queries(tx).knowledgeBases), knowledgeBaseIds, {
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
  return {
    byId: db
      .select()
      .from(assistantTable)
      .where(eq(assistantTable.id, sql.placeholder('id')))
      .prepare(),
    mcpServers: selectLinks(db, {
      owner: assistantMcpServerTable.assistantId,
      linked: assistantMcpServerTable.mcpServerId,
      createdAt: assistantMcpServerTable.createdAt,
    }),
    knowledgeBases: selectLinks(db, {
      owner: assistantKnowledgeBaseTable.assistantId,
      linked: assistantKnowledgeBaseTable.knowledgeBaseId,
      createdAt: assistantKnowledgeBaseTable.createdAt,
    }),
  }
})

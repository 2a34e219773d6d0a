import { DataApiErrorFactory, toDataApiError } from '@shared/data/api/errors'
import type { EntitySearchHit } from '@shared/data/entity'
import {
  type CreateKnowledgeBase,
  DEFAULT_KNOWLEDGE_BASE_CHUNK_OVERLAP,
  DEFAULT_KNOWLEDGE_BASE_CHUNK_SIZE,
  DEFAULT_KNOWLEDGE_BASE_STATUS,
  DEFAULT_KNOWLEDGE_CHUNK_SEPARATOR,
  type KnowledgeBase,
  KnowledgeBaseWriteSchema,
  type ListedKnowledgeBase,
  type UpdateKnowledgeBase,
} from '@shared/data/knowledge'
import { and, asc, count, desc, eq, gte, ne, sql } from 'drizzle-orm'
import type { z } from 'zod'

import { loggerService } from '../../core/logger'
import { agentService } from '../agent/AgentService'
import { notifyDataApiDataChange } from '../api/dataChange'
import { withSqliteErrors } from '../db/constraints'
import { applicationDatabase, containsText, type DataSource, orderOfNames } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { changesOf, nullsToUndefined, timesOf, timestampToISO } from '../db/rows'
import { knowledgeBaseTable, knowledgeItemTable as items } from '../db/schema'
import { groupService } from '../group/GroupService'
import { readEmbeddingModelIds } from '../model/modelUse'
import { pinService } from '../pin/PinService'
import { registerDataService } from '../registry'
import { tagService } from '../tag/TagService'

const logger = loggerService.withContext('DataApi:KnowledgeBaseService')

type KnowledgeBaseSearchHit = EntitySearchHit<'knowledge-base', { knowledgeBaseId: string }>

/**
 * The user's knowledge bases: how each is read, embedded and searched. Their files and indexes are no business of
 * this service.
 */
export class KnowledgeBaseService {
  /** Their files are being deleted, so no base may take them up. */
  private readonly embeddingModelsBeingRemoved = new Set<string>()

  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  getById(id: string): KnowledgeBase {
    return this.getByIdTx(this.database.getDb(), id)
  }

  getByIdTx(tx: DbOrTx, id: string): KnowledgeBase {
    return rowToBase(getRow(tx, id))
  }

  listAllIds(): Set<string> {
    const rows = this.database.getDb().select({ id: knowledgeBaseTable.id }).from(knowledgeBaseTable).all()
    return new Set(rows.map((row) => row.id))
  }

  /** `total` counts all that match, on whatever page. */
  list({
    page,
    limit,
    search,
    updatedAtFrom,
    sortBy = 'createdAt',
    sortOrder = 'desc',
  }: ListKnowledgeBases): {
    items: ListedKnowledgeBase[]
    total: number
    page: number
  } {
    const db = this.database.getDb()
    const matches = isFound(db, search, updatedAtFrom === undefined ? undefined : Date.parse(updatedAtFrom))
    const order = sortOrder === 'asc' ? asc : desc
    const sortKey = sortBy === 'name' ? orderOfNames(db, knowledgeBaseTable.name) : knowledgeBaseTable[sortBy]
    const itemCount = db
      .select({ count: count() })
      .from(items)
      .where(and(eq(items.baseId, knowledgeBaseTable.id), isKept))
    const rows = db
      .select({ base: knowledgeBaseTable, itemCount: sql<number>`${itemCount}` })
      .from(knowledgeBaseTable)
      .where(matches)
      .orderBy(order(sortKey), order(knowledgeBaseTable.id))
      .limit(limit)
      .offset((page - 1) * limit)
      .all()
    return {
      items: rows.map((row) => ({ ...rowToBase(row.base), itemCount: row.itemCount })),
      total: db.select({ total: count() }).from(knowledgeBaseTable).where(matches).get()!.total,
      page,
    }
  }

  search({ q, limit, updatedAtFrom }: { q: string; limit: number; updatedAtFrom?: number }) {
    const db = this.database.getDb()
    const { id, name, updatedAt } = knowledgeBaseTable
    const rows = db
      .select({ id, name, updatedAt })
      .from(knowledgeBaseTable)
      .where(isFound(db, q, updatedAtFrom))
      .orderBy(desc(updatedAt), id)
      .limit(limit)
      .all()
    return rows.map((row): KnowledgeBaseSearchHit => ({
      type: 'knowledge-base',
      id: row.id,
      title: row.name,
      updatedAt: timestampToISO(row.updatedAt),
      target: { knowledgeBaseId: row.id },
    }))
  }

  // ---- writing ----------------------------------------------------------------------------------------

  create(input: CreateKnowledgeBase): KnowledgeBase {
    const values = checkValues('create knowledge base', {
      name: input.name,
      groupId: input.groupId ?? null,
      ...embeddingOf(input),
      status: DEFAULT_KNOWLEDGE_BASE_STATUS,
      error: null,
      rerankModelId: input.rerankModelId ?? null,
      fileProcessorId: input.fileProcessorId ?? null,
      chunkSize: input.chunkSize ?? DEFAULT_KNOWLEDGE_BASE_CHUNK_SIZE,
      chunkOverlap: input.chunkOverlap ?? DEFAULT_KNOWLEDGE_BASE_CHUNK_OVERLAP,
      chunkStrategy: input.chunkStrategy ?? 'structured',
      chunkSeparator: input.chunkSeparator ?? DEFAULT_KNOWLEDGE_CHUNK_SEPARATOR,
      threshold: input.threshold ?? null,
      documentCount: input.documentCount ?? null,
    })
    this.assertEmbeddingModelIsNotBeingRemoved(values.embeddingModelId)
    const row = withKnownModels(() =>
      this.database.withWriteTx((tx) => {
        validateKnowledgeBaseGroupTx(tx, values.groupId)
        return tx.insert(knowledgeBaseTable).values(values).returning().get()
      }),
    )
    logger.info('Created knowledge base', { id: row.id, name: row.name })
    announce('membership', row.id)
    return rowToBase(row)
  }

  /**
   * The items of a base are indexed with its embedding model, so the model stays while there are any. With
   * `allowEmbeddingModelBackfill` a base that has none gets one; the caller then indexes the items again.
   */
  update(
    id: string,
    patch: UpdateKnowledgeBase,
    { allowEmbeddingModelBackfill = false } = {},
  ): KnowledgeBase {
    const { row, changes } = withKnownModels(() =>
      this.database.withWriteTx((tx) => {
        const stored = getRow(tx, id)
        const input = { ...patch, ...(patch.embeddingModelId !== undefined && embeddingOf(patch)) }
        const values = checkValues('update knowledge base', { ...stored, ...changesOf(stored, input) })
        const changes = changesOf<Partial<KnowledgeBaseRow>>(stored, values)
        if (!changes) return { row: stored }
        if (changes.groupId) validateKnowledgeBaseGroupTx(tx, changes.groupId)
        if (changes.embeddingModelId !== undefined || changes.dimensions !== undefined) {
          this.assertEmbeddingModelIsNotBeingRemoved(values.embeddingModelId)
          const isBackfill = allowEmbeddingModelBackfill && stored.embeddingModelId === null
          if (!isBackfill) assertNothingIndexed(tx, id)
        }
        tx.update(knowledgeBaseTable).set(changes).where(eq(knowledgeBaseTable.id, id)).run()
        return { row: getRow(tx, id), changes }
      }),
    )
    if (changes) {
      logger.info('Updated knowledge base', { id, changes: Object.keys(changes) })
      announce('projection', id)
    }
    return rowToBase(row)
  }

  /** With its items. Assistants and agents lose it. */
  delete(id: string): void {
    const agentIds = this.database.withWriteTx((tx) => {
      getRow(tx, id)
      const users = agentService.removeKnowledgeBaseFromAllAgentsTx(tx, id)
      tagService.purgeForEntitiesTx(tx, 'knowledge', [id])
      pinService.purgeForEntityTx(tx, 'knowledge', id)
      tx.delete(knowledgeBaseTable).where(eq(knowledgeBaseTable.id, id)).run()
      return users
    })
    try {
      agentService.emitAgentUpdatedForIds(agentIds, 'knowledgeBaseIds')
    } catch (error) {
      logger.error(
        'Knowledge base deleted but agent refresh failed; affected agents may retain stale tool scope',
        { id, agentIds },
        error,
      )
    }
    logger.info('Deleted knowledge base', { id })
    announce('membership', id)
    notifyDataApiDataChange([{ endpoint: '/assistants' }, { endpoint: '/assistants/:id' }])
  }

  // ---- local embedding models -------------------------------------------------------------------------

  /**
   * Keeps new bases from a model whose files are about to be deleted, until the function that it gives is called.
   * It gives none when a base uses the model, or when somebody else is deleting it.
   */
  acquireEmbeddingModelRemovalGuard(uniqueModelId: string): (() => void) | undefined {
    const guarded = this.embeddingModelsBeingRemoved
    if (guarded.has(uniqueModelId)) return undefined
    if (readEmbeddingModelIds(this.database.getDb()).has(uniqueModelId)) return undefined
    guarded.add(uniqueModelId)
    let isHeld = true
    return () => {
      if (isHeld) guarded.delete(uniqueModelId)
      isHeld = false
    }
  }

  assertEmbeddingModelIsNotBeingRemoved(uniqueModelId: string | null): void {
    if (uniqueModelId === null || !this.embeddingModelsBeingRemoved.has(uniqueModelId)) return
    throw DataApiErrorFactory.resourceLocked('EmbeddingModel', uniqueModelId, 'model weight removal')
  }
}

export const knowledgeBaseService = new KnowledgeBaseService()
registerDataService('KnowledgeBaseService', knowledgeBaseService)

interface ListKnowledgeBases {
  page: number
  limit: number
  search?: string
  /** ISO 8601. */
  updatedAtFrom?: string
  sortBy?: 'createdAt' | 'updatedAt' | 'name'
  sortOrder?: 'asc' | 'desc'
}

const isKept = ne(items.status, 'deleting')

type KnowledgeBaseRow = typeof knowledgeBaseTable.$inferSelect

function getRow(db: DbOrTx, id: string): KnowledgeBaseRow {
  const row = db.select().from(knowledgeBaseTable).where(eq(knowledgeBaseTable.id, id)).get()
  if (!row) throw DataApiErrorFactory.notFound('KnowledgeBase', id)
  return row
}

const isFound = (db: DbOrTx, text: string | undefined, updatedAtFrom: number | undefined) =>
  and(
    text ? containsText(db, knowledgeBaseTable.name, text) : undefined,
    updatedAtFrom === undefined ? undefined : gte(knowledgeBaseTable.updatedAt, updatedAtFrom),
  )

/** Vectors have a width only where there is a model that makes them. */
function embeddingOf({ embeddingModelId, dimensions = null }: UpdateKnowledgeBase) {
  const id = embeddingModelId?.trim() || null
  return { embeddingModelId: id, dimensions: id === null ? null : dimensions }
}

function checkValues(operation: string, values: z.input<typeof KnowledgeBaseWriteSchema>) {
  const { data, error } = KnowledgeBaseWriteSchema.safeParse(values)
  if (error) throw toDataApiError(error, operation)
  return data
}

function validateKnowledgeBaseGroupTx(tx: Tx, groupId: string | null): void {
  if (groupId === null) return
  const group = groupService.findByIdTx(tx, groupId)
  if (group?.entityType === 'knowledge') return
  const reason = group
    ? `Knowledge base group must have entityType 'knowledge': ${groupId}`
    : `Knowledge base group not found: ${groupId}`
  throw DataApiErrorFactory.validation({ groupId: [reason] })
}

function assertNothingIndexed(tx: Tx, baseId: string): void {
  const ofBase = and(eq(items.baseId, baseId), isKept)
  if (!tx.select({ id: items.id }).from(items).where(ofBase).limit(1).get()) return
  throw DataApiErrorFactory.invalidOperation(
    'change the embedding model',
    'the items of this knowledge base would have to be indexed again',
  )
}

const withKnownModels = <T>(write: () => T): T =>
  withSqliteErrors(write, {
    foreignKey: () =>
      DataApiErrorFactory.validation({ _root: ['A model of the knowledge base does not exist any more'] }),
  })

function rowToBase({ threshold, documentCount, ...row }: KnowledgeBaseRow): KnowledgeBase {
  return { ...row, ...nullsToUndefined({ threshold, documentCount }), ...timesOf(row) }
}

function announce(kind: 'membership' | 'projection', id: string): void {
  notifyDataApiDataChange([{ endpoint: '/knowledge-bases', kind, entityIds: [id] }])
}

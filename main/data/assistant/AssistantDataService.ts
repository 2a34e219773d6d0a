import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import {
  type Assistant,
  type CreateAssistant,
  DEFAULT_ASSISTANT_SETTINGS,
  type ImportAssistant,
  type UpdateAssistant,
} from '@shared/data/assistant'
import type { EntitySearchHit } from '@shared/data/entity'
import { and, asc, count, desc, eq, gte, or, sql } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { withSqliteErrors } from '../db/constraints'
import { applicationDatabase, containsText, type DataSource } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { moveRows } from '../db/moveRows'
import { insertWithOrderKey } from '../db/orderKeys'
import { readPreference } from '../db/preferences'
import { changesOf, timestampToISO } from '../db/rows'
import { assistantTable, pinTable } from '../db/schema'
import { groupService } from '../group/GroupService'
import { modelService } from '../model/ModelService'
import { pinService } from '../pin/PinService'
import { registerDataService } from '../registry'
import { topicService } from '../topic/TopicService'
import {
  type AssistantRelations,
  type AssistantRow,
  getAssistantRow,
  isLiveAssistant,
  syncRelationsTx,
  toAssistants,
} from './assistantRows'

const logger = loggerService.withContext('DataApi:AssistantService')

interface ListAssistants {
  page: number
  limit: number
  id?: string
  search?: string
  groupId?: string
  /** ISO 8601. */
  updatedAtFrom?: string
  sortBy?: 'orderKey' | 'name' | 'createdAt' | 'updatedAt'
  sortOrder?: 'asc' | 'desc'
}

type AssistantSearchHit = EntitySearchHit<'assistant', { assistantId: string }>

const SEARCH_LIMIT = 200
const DEFAULT_EMOJI = '🌟'

/** Assistants: a prompt with a model, settings, MCP servers and knowledge bases. */
export class AssistantDataService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  getById(id: string, options?: { includeDeleted?: boolean }): Assistant {
    const db = this.database.getDb()
    return toAssistants(db, [getAssistantRow(db, id, options)])[0]!
  }

  /** Pinned assistants first, except in the order of their last change. */
  list({ page, limit, sortBy = 'orderKey', sortOrder, ...filters }: ListAssistants): {
    items: Assistant[]
    total: number
    page: number
  } {
    const db = this.database.getDb()
    const { id, search, groupId, updatedAtFrom } = filters
    const isWanted = and(
      isLiveAssistant,
      id === undefined ? undefined : eq(assistantTable.id, id),
      search ? isNamed(db, search) : undefined,
      updatedAtFrom ? gte(assistantTable.updatedAt, Date.parse(updatedAtFrom)) : undefined,
      groupId === undefined ? undefined : eq(assistantTable.groupId, groupId),
    )
    const isTime = sortBy === 'createdAt' || sortBy === 'updatedAt'
    const direction = (sortOrder ?? (isTime ? 'desc' : 'asc')) === 'asc' ? asc : desc
    const column = direction(assistantTable[sortBy])
    const order =
      sortBy === 'updatedAt'
        ? [column, asc(assistantTable.id)]
        : [sql`${pinTable.orderKey} is null`, pinTable.orderKey, column, asc(assistantTable.createdAt)]
    const rows = db
      .select({ assistant: assistantTable })
      .from(assistantTable)
      .leftJoin(pinTable, and(eq(pinTable.entityType, 'assistant'), eq(pinTable.entityId, assistantTable.id)))
      .where(isWanted)
      .orderBy(...order)
      .limit(limit)
      .offset((page - 1) * limit)
      .all()
    const total = db.select({ total: count() }).from(assistantTable).where(isWanted).get()!.total
    const items = toAssistants(
      db,
      rows.map((row) => row.assistant),
    )
    return { items, total, page }
  }

  search({ q, limit, updatedAtFrom = 0 }: { q: string; limit: number; updatedAtFrom?: number }) {
    const db = this.database.getDb()
    const rows = db
      .select()
      .from(assistantTable)
      .where(and(isLiveAssistant, isNamed(db, q), gte(assistantTable.updatedAt, updatedAtFrom)))
      .orderBy(desc(assistantTable.updatedAt), assistantTable.id)
      .limit(Math.min(limit, SEARCH_LIMIT))
      .all()
    return rows.map(({ id, name, description, emoji, updatedAt }): AssistantSearchHit => ({
      type: 'assistant',
      id,
      title: name,
      ...(description && { subtitle: description }),
      emoji,
      updatedAt: timestampToISO(updatedAt),
      target: { assistantId: id },
    }))
  }

  // ---- writing ----------------------------------------------------------------------------------------

  create(input: CreateAssistant): Assistant {
    this.validateName(input.name)
    const assistant = this.database.withWriteTx((tx) => toAssistants(tx, [this.createTx(tx, input)])[0]!)
    logger.info('Created assistant', { id: assistant.id, name: assistant.name })
    announce('membership', [assistant.id])
    return assistant
  }

  /** At the end of the list. */
  createTx(tx: Tx, input: CreateAssistant): AssistantRow {
    const { mcpServerIds, knowledgeBaseIds, ...columns } = input
    const modelId = this.resolveCreateModelId(tx, input.modelId)
    this.validateAssistantGroupTx(tx, input.groupId)
    const row = insertWithOrderKey(
      tx,
      assistantTable,
      {
        ...columns,
        modelId,
        emoji: input.emoji || DEFAULT_EMOJI,
        settings: input.settings ?? DEFAULT_ASSISTANT_SETTINGS,
      },
      { scope: isLiveAssistant },
    )
    this.syncRelationsTx(tx, row.id, { mcpServerIds, knowledgeBaseIds })
    return row
  }

  /** Files the assistant under the group of the given name, which is made when there is none. */
  createFromImport({ groupName, ...input }: ImportAssistant): Assistant {
    this.validateName(input.name)
    const assistant = this.database.withWriteTx((tx) => {
      const groupId = groupName
        ? groupService.findOrCreateByNameTx(tx, 'assistant', groupName).id
        : input.groupId
      return toAssistants(tx, [this.createTx(tx, { ...input, groupId })])[0]!
    })
    logger.info('Imported assistant', { id: assistant.id, name: assistant.name })
    announce('membership', [assistant.id])
    return assistant
  }

  /** Missing fields stay as they are, those of `settings` too; a list replaces its links. */
  update(id: string, input: UpdateAssistant): Assistant {
    const { settings, mcpServerIds, knowledgeBaseIds, ...columns } = input
    if (input.name !== undefined) this.validateName(input.name)
    const { assistant, isChanged } = this.database.withWriteTx((tx) => {
      const current = getAssistantRow(tx, id)
      const changes = changesOf(current, {
        ...columns,
        settings: settings && { ...current.settings, ...settings },
      })
      if (changes?.modelId) assertModelIsRegistered(tx, changes.modelId)
      this.validateAssistantGroupTx(tx, changes?.groupId)
      if (changes) tx.update(assistantTable).set(changes).where(eq(assistantTable.id, id)).run()
      this.syncRelationsTx(tx, id, { mcpServerIds, knowledgeBaseIds })
      return {
        assistant: toAssistants(tx, [getAssistantRow(tx, id)])[0]!,
        isChanged: Boolean(changes ?? mcpServerIds ?? knowledgeBaseIds),
      }
    })
    if (isChanged) {
      logger.info('Updated assistant', { id, changes: Object.keys(input) })
      announce('projection', [id])
    }
    return assistant
  }

  syncRelationsTx(tx: Tx, id: string, relations: Partial<AssistantRelations>): void {
    withSqliteErrors(() => syncRelationsTx(tx, id, relations), {
      foreignKey: () =>
        invalid('_root', 'An MCP server or knowledge base of the assistant does not exist any more'),
    })
  }

  reorder(id: string, anchor: Anchor): void {
    this.reorderBatch([{ id, anchor }])
  }

  reorderBatch(moves: Move[]): void {
    if (moves.length === 0) return
    this.database.withWriteTx((tx) => moveRows(tx, 'Assistant', assistantTable, moves, isLiveAssistant))
    announce(
      'projection',
      moves.map((move) => move.id),
    )
  }

  // ---- deleting ---------------------------------------------------------------------------------------

  delete(
    id: string,
    { deleteTopics = false }: { deleteTopics?: boolean } = {},
  ): { deleted: true; deletedTopicIds?: string[] } {
    const deletedTopicIds = this.database.withWriteTx((tx) => {
      if (!this.deleteTx(tx, id)) throw DataApiErrorFactory.notFound('Assistant', id)
      return deleteTopics
        ? topicService.deleteByAssistantIdTx(tx, id, { validateAssistant: false })
        : undefined
    })
    logger.info('Soft-deleted assistant', { id, deleteTopics })
    announce('membership', [id])
    if (!deletedTopicIds) return { deleted: true }
    topicService.afterDeletion(deletedTopicIds)
    return { deleted: true, deletedTopicIds }
  }

  deleteTx(tx: Tx, id: string): boolean {
    const { changes } = tx
      .update(assistantTable)
      .set({ deletedAt: Date.now(), groupId: null })
      .where(and(isLiveAssistant, eq(assistantTable.id, id)))
      .run()
    if (changes === 0) return false
    pinService.purgeForEntityTx(tx, 'assistant', id)
    return true
  }

  // ---- rules ------------------------------------------------------------------------------------------

  validateName(name: string | undefined): void {
    if (!name?.trim()) throw invalid('name', 'Name is required')
  }

  validateAssistantGroupTx(tx: Tx, groupId: string | null | undefined): void {
    if (groupId === null || groupId === undefined) return
    const group = groupService.findByIdTx(tx, groupId)
    if (!group) throw invalid('groupId', `Assistant group not found: ${groupId}`)
    if (group.entityType !== 'assistant') {
      throw invalid('groupId', `Assistant group must have entityType 'assistant': ${groupId}`)
    }
  }

  /** Without a choice the default chat model, as long as it exists; a stale one never refuses an assistant. */
  resolveCreateModelId(tx: Tx, modelId: string | null | undefined): string | null {
    if (modelId) assertModelIsRegistered(tx, modelId)
    if (modelId !== undefined) return modelId || null
    const preferred = readPreference(tx, 'chat.default_model_id')
    if (typeof preferred !== 'string' || !preferred) return null
    if (modelService.existsByIdTx(tx, preferred)) return preferred
    logger.warn('chat.default_model_id is stale; creating assistant without a bound model', { preferred })
    return null
  }
}

export const assistantDataService = new AssistantDataService()
registerDataService('AssistantDataService', assistantDataService)

const isNamed = (db: DbOrTx, text: string) =>
  or(containsText(db, assistantTable.name, text), containsText(db, assistantTable.description, text))

function assertModelIsRegistered(tx: Tx, id: string): void {
  if (modelService.existsByIdTx(tx, id)) return
  throw DataApiErrorFactory.validation(
    { modelId: [`Model '${id}' is not registered in user_model`] },
    `Assistant modelId '${id}' is not registered — add the model first or pass null`,
  )
}

const invalid = (field: string, message: string) =>
  DataApiErrorFactory.validation({ [field]: [message] }, message)

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([
    { endpoint: '/assistants', kind, entityIds },
    { endpoint: '/assistants/:id', entityIds },
  ])
}

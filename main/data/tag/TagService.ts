import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { EntityRef, EntityType } from '@shared/data/entity'
import type { CreateTag, Tag, UpdateTag } from '@shared/data/tag'
import { and, eq, sql } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { type ConstraintHandlers, defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import {
  applicationDatabase,
  type DataSource,
  idList,
  isOneOf,
  orderOfNames,
  prepareOnce,
} from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { timesOf, uniqueTime } from '../db/rows'
import { entityTagTable, tagTable } from '../db/schema'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:TagService')

/**
 * Named labels that any entity can carry. No foreign key leads to the entities: a service that deletes some
 * purges their links in the same transaction.
 */
export class TagService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- tags -------------------------------------------------------------------------------------------

  list(): Tag[] {
    return queries(this.database.getDb()).all.all().map(rowToTag)
  }

  getById(id: string): Tag {
    const row = queries(this.database.getDb()).byId.get({ id })
    if (!row) throw DataApiErrorFactory.notFound('Tag', id)
    return rowToTag(row)
  }

  create({ name, color }: CreateTag): Tag {
    const row = withSqliteErrors(
      () => this.database.getDb().insert(tagTable).values({ name, color }).returning().get(),
      conflictsOf(name, name),
    )
    logger.info('Created tag', { id: row.id, name })
    announce('membership', [row.id])
    return rowToTag(row)
  }

  update(id: string, changes: UpdateTag): Tag {
    const { name, color } = changes
    if (name === undefined && color === undefined) return this.getById(id)
    const row = withSqliteErrors(
      () =>
        this.database
          .getDb()
          .update(tagTable)
          .set({ name, color })
          .where(eq(tagTable.id, id))
          .returning()
          .get(),
      conflictsOf(name, name ?? id),
    )
    if (!row) throw DataApiErrorFactory.notFound('Tag', id)
    logger.info('Updated tag', { id, changes: Object.keys(changes) })
    announce('projection', [id])
    return rowToTag(row)
  }

  delete(id: string): void {
    const { changes } = queries(this.database.getDb()).remove.run({ id })
    if (changes === 0) throw DataApiErrorFactory.notFound('Tag', id)
    logger.info('Deleted tag', { id })
    announce('membership', [id])
  }

  assertTagsExistTx(tx: DbOrTx, tagIds: readonly string[]): void {
    const wanted = [...new Set(tagIds)]
    if (wanted.length === 0) return
    const existing = new Set(
      queries(tx)
        .existing.all({ ids: idList(wanted) })
        .map((row) => row.id),
    )
    const missing = wanted.filter((id) => !existing.has(id))
    if (missing.length > 0) throw DataApiErrorFactory.notFound('Tag', missing.join(', '))
  }

  // ---- the tags of entities ---------------------------------------------------------------------------

  getTagsByEntity(entityType: EntityType, entityId: string): Tag[] {
    return this.getTagsByEntitiesTx(this.database.getDb(), entityType, [entityId]).get(entityId)!
  }

  /** Every given entity has its list, by name; the list of one without tags is empty. */
  getTagsByEntitiesTx(tx: DbOrTx, entityType: EntityType, entityIds: readonly string[]): Map<string, Tag[]> {
    const tags = new Map<string, Tag[]>(entityIds.map((id) => [id, []]))
    const links = queries(tx).ofEntities.all({ entityType, ids: idList(tags.keys()) })
    for (const { entityId, tag } of links) tags.get(entityId)!.push(rowToTag(tag))
    return tags
  }

  /** In the order in which the tags were given. */
  getTagIdsByEntities(entityType: EntityType, entityIds: readonly string[]): Map<string, string[]> {
    const tagIds = new Map<string, string[]>(entityIds.map((id) => [id, []]))
    const links = queries(this.database.getDb()).links.all({ entityType, ids: idList(tagIds.keys()) })
    for (const { entityId, tagId } of links) tagIds.get(entityId)!.push(tagId)
    return tagIds
  }

  /** The entities that carry any of the tags. */
  getEntityIdsByTagsTx(tx: DbOrTx, entityType: EntityType, tagIds: readonly string[]): string[] {
    return queries(tx)
      .carriers.all({ entityType, ids: idList(tagIds) })
      .map((row) => row.entityId)
  }

  syncEntityTags(entityType: EntityType, entityId: string, { tagIds }: { tagIds: string[] }): void {
    this.database.withWriteTx((tx) => this.syncEntityTagsTx(tx, entityType, entityId, tagIds))
    logger.info('Synced entity tags', { entityType, entityId, count: new Set(tagIds).size })
    announceLinks([entityId])
  }

  /** Afterwards the entity carries exactly these tags; links that stay keep their time. */
  syncEntityTagsTx(tx: Tx, entityType: EntityType, entityId: string, tagIds: readonly string[]): void {
    const wanted = new Set(tagIds)
    const links = queries(tx).links.all({ entityType, ids: idList([entityId]) })
    const linked = new Set(links.map((link) => link.tagId))
    const added = [...wanted].filter((id) => !linked.has(id))
    this.assertTagsExistTx(tx, added)
    const removed = [...linked].filter((id) => !wanted.has(id))
    if (removed.length > 0) {
      tx.delete(entityTagTable)
        .where(and(isLinkOf(entityType, entityId), isOneOf(entityTagTable.tagId, removed)))
        .run()
    }
    insertLinks(
      tx,
      added.map((tagId) => ({ entityType, entityId, tagId })),
    )
  }

  /** Afterwards exactly these entities carry the tag. */
  setEntities(tagId: string, { entities }: { entities: EntityRef[] }): void {
    const wanted = new Map(entities.map((entity) => [keyOf(entity), entity]))
    this.database.withWriteTx((tx) => {
      this.assertTagsExistTx(tx, [tagId])
      const carriers = tx.select().from(entityTagTable).where(eq(entityTagTable.tagId, tagId)).all()
      for (const entity of carriers) {
        if (wanted.has(keyOf(entity))) continue
        tx.delete(entityTagTable)
          .where(and(eq(entityTagTable.tagId, tagId), isLinkOf(entity.entityType, entity.entityId)))
          .run()
      }
      const carrying = new Set(carriers.map(keyOf))
      const added = [...wanted.values()].filter((entity) => !carrying.has(keyOf(entity)))
      insertLinks(
        tx,
        added.map((entity) => ({ ...entity, tagId })),
      )
    })
    logger.info('Set tag entities', { tagId, count: wanted.size })
    announceLinks()
  }

  purgeForEntityTx(tx: Tx, entityType: EntityType, entityId: string): void {
    this.purgeForEntitiesTx(tx, entityType, [entityId])
  }

  purgeForEntitiesTx(tx: Tx, entityType: EntityType, entityIds: readonly string[]): void {
    if (entityIds.length === 0) return
    tx.delete(entityTagTable)
      .where(and(eq(entityTagTable.entityType, entityType), isOneOf(entityTagTable.entityId, entityIds)))
      .run()
    logger.debug('Purged tags for entities', { entityType, count: entityIds.length })
  }
}

export const tagService = new TagService()
registerDataService('TagService', tagService)

const queries = prepareOnce((db) => {
  const hasId = eq(tagTable.id, sql.placeholder('id'))
  const isOfType = eq(entityTagTable.entityType, sql.placeholder('entityType'))
  const ids = sql.placeholder('ids')
  const isOfEntities = and(isOfType, isOneOf(entityTagTable.entityId, ids))
  return {
    all: db.select().from(tagTable).orderBy(orderOfNames(db, tagTable.name)).prepare(),
    byId: db.select().from(tagTable).where(hasId).prepare(),
    remove: db.delete(tagTable).where(hasId).prepare(),
    existing: db.select({ id: tagTable.id }).from(tagTable).where(isOneOf(tagTable.id, ids)).prepare(),
    ofEntities: db
      .select({ entityId: entityTagTable.entityId, tag: tagTable })
      .from(entityTagTable)
      .innerJoin(tagTable, eq(tagTable.id, entityTagTable.tagId))
      .where(isOfEntities)
      .orderBy(orderOfNames(db, tagTable.name))
      .prepare(),
    links: db
      .select({ entityId: entityTagTable.entityId, tagId: entityTagTable.tagId })
      .from(entityTagTable)
      .where(isOfEntities)
      .orderBy(entityTagTable.createdAt, entityTagTable.tagId)
      .prepare(),
    carriers: db
      .selectDistinct({ entityId: entityTagTable.entityId })
      .from(entityTagTable)
      .where(and(isOfType, isOneOf(entityTagTable.tagId, ids)))
      .prepare(),
  }
})

const keyOf = ({ entityType, entityId }: EntityRef): string => `${entityType}:${entityId}`

const isLinkOf = (entityType: EntityType, entityId: string) =>
  and(eq(entityTagTable.entityType, entityType), eq(entityTagTable.entityId, entityId))

function insertLinks(tx: Tx, links: (EntityRef & { tagId: string })[]): void {
  // Their times keep the order in which the tags were given.
  for (const link of links) {
    tx.insert(entityTagTable)
      .values({ ...link, createdAt: uniqueTime() })
      .run()
  }
}

function conflictsOf(name: string | undefined, identifier: string): ConstraintHandlers {
  const message =
    name === undefined
      ? 'Tag update conflicts with an existing tag'
      : `Tag with name '${name}' already exists`
  return {
    ...defaultHandlersFor('Tag', identifier),
    unique: () => DataApiErrorFactory.conflict(message, 'Tag'),
  }
}

function rowToTag(row: typeof tagTable.$inferSelect): Tag {
  const { id, name, color } = row
  return { id, name, color, ...timesOf(row) }
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([{ endpoint: '/tags', kind, entityIds }])
}

function announceLinks(entityIds?: string[]): void {
  notifyDataApiDataChange([{ endpoint: '/entity-tags/:entityType/:entityId*', entityIds }])
}

import { DataApiErrorFactory, isDataApiNotFoundError } from '@shared/data/api/errors'
import {
  type CreateModelDto,
  createUniqueModelId,
  isUsableModelId,
  type Model,
  type ModelCapability,
  parseUniqueModelId,
  type UpdateModelDto,
} from '@shared/data/model'
import { isManagedZentriAiDefaultModel } from '@shared/data/provider'
import { and, eq, sql } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { type ConstraintHandlers, defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource, idList, isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { insertManyWithOrderKey } from '../db/orderKeys'
import { userModelTable, userProviderTable } from '../db/schema'
import { pinService } from '../pin/PinService'
import {
  type ProviderContexts,
  providerRegistryService,
  type RegistryModelData,
} from '../provider/ProviderRegistryService'
import { registerDataService } from '../registry'
import {
  buildCreateValues,
  buildUpdates,
  type ModelRow,
  type NewModelRow,
  rowToModel,
  toBaseline,
} from './modelRows'
import {
  announceLostModels,
  assertModelsNotInUseTx,
  readEmbeddingModelIds,
  readModelUsersTx,
  readUserDefaultModelIds,
} from './modelUse'

const logger = loggerService.withContext('DataApi:ModelService')

/** One insert names every column of every row, and SQLite limits their number. */
const SQLITE_INSERT_CHUNK = 500

interface ModelName {
  providerId: string
  modelId: string
}

interface CreateModelItem {
  dto: CreateModelDto
  /** Absent: the registry doesn't know the model, so the row holds all of it. */
  registryData?: RegistryModelData
}

/** The user's models, merged with what the registry knows of them. */
export class ModelService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  list(query: { providerId?: string; enabled?: boolean; capability?: ModelCapability } = {}): Model[] {
    const { providerId, enabled, capability } = query
    const db = this.database.getDb()
    const rows = providerId === undefined ? queries(db).all.all() : queries(db).ofProvider.all({ providerId })
    const models = serveRows(
      db,
      enabled === undefined ? rows : rows.filter((row) => row.isEnabled === enabled),
    )
    return capability ? models.filter((model) => model.capabilities.includes(capability)) : models
  }

  getByKey(providerId: string, modelId: string): Model {
    const db = this.database.getDb()
    return serveRows(db, [getRow(db, { providerId, modelId })])[0]!
  }

  findByIdTx(tx: DbOrTx, uniqueId: string): Model | null {
    return serveRows(tx, queries(tx).byIds.all({ ids: idList([uniqueId]) }))[0] ?? null
  }

  existsByIdTx(tx: DbOrTx, uniqueId: string): boolean {
    return queries(tx).byIds.get({ ids: idList([uniqueId]) }) !== undefined
  }

  getNamesByUniqueIdsTx(tx: DbOrTx, uniqueIds: readonly string[]): Map<string, string> {
    const models = serveRows(tx, queries(tx).byIds.all({ ids: idList(new Set(uniqueIds)) }))
    return new Map(models.filter((model) => model.name).map((model) => [model.id, model.name]))
  }

  getUserDefaultModelIds(): Set<string> {
    return readUserDefaultModelIds(this.database.getDb())
  }

  // ---- creating ---------------------------------------------------------------------------------------

  /** Adds what the registry knows of the models that are about to be created. */
  enrichCreateItems(dtos: readonly CreateModelDto[]): CreateModelItem[] {
    const contexts = readProviderContexts(this.database.getDb())
    return dtos.map((dto) => {
      const { providerId, modelId } = dto
      try {
        return { dto, registryData: providerRegistryService.lookupModel(providerId, modelId, contexts) }
      } catch (error) {
        if (!isDataApiNotFoundError(error)) {
          logger.error('Registry lookup failed during create', { providerId, modelId, error })
          throw error
        }
        const during = dtos.length === 1 ? 'create' : 'batch create'
        logger.warn(`Registry lookup missed during ${during}, falling back to custom`, {
          providerId,
          modelId,
          error,
        })
        return { dto }
      }
    })
  }

  create(items: readonly CreateModelItem[]): Model[] {
    if (!items.length) return []
    for (const { dto } of items) assertMayChangeManagedModel(dto, `create model ${nameOf(dto)}`)
    const rows = items.map(({ dto, registryData }) => buildCreateValues(dto, registryData))
    const models = withSqliteErrors(
      () => this.database.withWriteTx((tx) => serveRows(tx, insertRows(tx, rows))),
      createModelsSqliteHandlers(items.map(({ dto }) => dto)),
    )
    const { providerId, modelId, presetModelId } = rows[0]!
    if (rows.length > 1) logger.info('Created models', { count: rows.length, providers: providersOf(rows) })
    else if (!presetModelId) logger.info('Created custom model (no registry match)', { providerId, modelId })
    else logger.info('Created model with registry enrichment', { providerId, modelId, presetModelId })
    announce('membership', idsOf(models))
    return models
  }

  // ---- changing ---------------------------------------------------------------------------------------

  update(providerId: string, modelId: string, patch: UpdateModelDto): Model {
    const [model] = this.applyPatches([{ providerId, modelId, patch }])
    logger.info('Updated model', { providerId, modelId, changes: Object.keys(patch) })
    return model!
  }

  /** All or none. */
  bulkUpdate(items: readonly (ModelName & { patch: UpdateModelDto })[]): Model[] {
    if (!items.length) return []
    const models = this.applyPatches(items)
    logger.info('Bulk updated models', { count: items.length, providers: providersOf(items) })
    return models
  }

  private applyPatches(items: readonly (ModelName & { patch: UpdateModelDto })[]): Model[] {
    for (const item of items) assertMayPatchManagedModel(item, item.patch)
    const models = this.database.withWriteTx((tx) => {
      const contexts = readProviderContexts(tx)
      const rows = items.map((item) => {
        const row = getRow(tx, item)
        const updates = buildUpdates(row, item.patch, () => getRegistryBaseline(row, contexts))
        if (!Object.keys(updates).length) return row
        return tx.update(userModelTable).set(updates).where(eq(userModelTable.id, row.id)).returning().get()
      })
      return serveRows(tx, rows, contexts)
    })
    announce('projection', idsOf(models))
    return models
  }

  /**
   * Brings a provider's models in line with its own list. Models that the user made or that something works with
   * stay, whatever the list says.
   */
  reconcileForProvider(
    providerId: string,
    { toAdd, toRemove }: { toAdd: readonly CreateModelItem[]; toRemove: readonly string[] },
  ): Model[] {
    if (!toAdd.length && !toRemove.length) return this.list({ providerId })
    const usable = toAdd.filter(({ dto }) => isUsableModelId(dto.modelId))
    if (usable.length < toAdd.length) {
      const skippedIds = toAdd.filter((item) => !usable.includes(item)).map(({ dto }) => dto.modelId)
      logger.warn('Skipped models whose ids cannot be used during reconcile', { providerId, skippedIds })
    }
    const added = usable.map(({ dto, registryData }) => buildCreateValues(dto, registryData))
    const { models, removed, users } = withSqliteErrors(
      () =>
        this.database.withWriteTx((tx) => {
          const { removable, presetBacked } = filterReconcileRemovals(tx, providerId, toRemove)
          const users = readModelUsersTx(tx, removable)
          const deletedIds = deleteRows(tx, removable, eq(userModelTable.providerId, providerId))
          if (deletedIds.length < removable.length) {
            logger.warn('Reconcile toRemove count mismatch', {
              providerId,
              requestedRemove: removable.length,
              actuallyDeleted: deletedIds.length,
            })
          }
          insertRows(tx, added)
          return {
            models: serveRows(tx, queries(tx).ofProvider.all({ providerId })),
            removed: deletedIds.filter((id) => presetBacked.has(id)),
            users,
          }
        }),
      createModelsSqliteHandlers(usable.map(({ dto }) => dto)),
    )
    if (removed.length) {
      logger.info('Deleted preset-backed models during reconcile', {
        providerId,
        deletedCount: removed.length,
        deletedIds: removed,
      })
    }
    logger.info('Reconciled provider models', { providerId, added: added.length, removed: removed.length })
    announce('membership', [...added.map((row) => row.id), ...removed])
    announceLostModels(users)
    return models
  }

  // ---- deleting ---------------------------------------------------------------------------------------

  delete(providerId: string, modelId: string): void {
    this.deleteAll([{ providerId, modelId }], () => nameOf({ providerId, modelId }))
    logger.info('Deleted model', { providerId, modelId })
  }

  /** All or none; the error names the model that is in the way. */
  bulkDelete(items: readonly ModelName[]): void {
    if (!items.length) return
    this.deleteAll(items, (id) => id)
    logger.info('Bulk deleted models', { count: items.length, providers: providersOf(items) })
  }

  private deleteAll(items: readonly ModelName[], nameMissing: (id: string) => string): void {
    for (const item of items) assertMayChangeManagedModel(item, `delete model ${nameOf(item)}`)
    const ids = [...new Set(items.map((item) => createUniqueModelId(item.providerId, item.modelId)))]
    const users = this.database.withWriteTx((tx) => {
      assertModelsNotInUseTx(tx, ids, (id) => `delete model ${nameOf(parseUniqueModelId(id))}`)
      const existing = new Set(
        queries(tx)
          .byIds.all({ ids: idList(ids) })
          .map((row) => row.id),
      )
      const absent = ids.find((id) => !existing.has(id))
      if (absent) throw DataApiErrorFactory.notFound('Model', nameMissing(absent))
      const found = readModelUsersTx(tx, ids)
      deleteRows(tx, ids)
      return found
    })
    announce('membership', ids)
    announceLostModels(users)
  }
}

export const modelService = new ModelService()
registerDataService('ModelService', modelService)

// ---- rows -----------------------------------------------------------------------------------------------

const queries = prepareOnce((db) => {
  const models = () => db.select().from(userModelTable).$dynamic()
  const isOfProvider = eq(userModelTable.providerId, sql.placeholder('providerId'))
  const contexts = () =>
    db
      .select({
        id: userProviderTable.providerId,
        presetProviderId: userProviderTable.presetProviderId,
        defaultChatEndpoint: userProviderTable.defaultChatEndpoint,
      })
      .from(userProviderTable)
      .$dynamic()
  return {
    all: models().orderBy(userModelTable.providerId, userModelTable.orderKey, userModelTable.id).prepare(),
    ofProvider: models().where(isOfProvider).orderBy(userModelTable.orderKey, userModelTable.id).prepare(),
    byKey: models()
      .where(and(isOfProvider, eq(userModelTable.modelId, sql.placeholder('modelId'))))
      .prepare(),
    byIds: models()
      .where(isOneOf(userModelTable.id, sql.placeholder('ids')))
      .prepare(),
    contexts: contexts().prepare(),
    contextOf: contexts()
      .where(eq(userProviderTable.providerId, sql.placeholder('providerId')))
      .prepare(),
  }
})

function getRow(db: DbOrTx, name: ModelName): ModelRow {
  const row = queries(db).byKey.get({ providerId: name.providerId, modelId: name.modelId })
  if (!row) throw DataApiErrorFactory.notFound('Model', nameOf(name))
  return row
}

function serveRows(
  db: DbOrTx,
  rows: readonly ModelRow[],
  contexts: ProviderContexts = readProviderContexts(db, rows),
): Model[] {
  const lookUp = (row: ModelRow) => providerRegistryService.lookupModel(row.providerId, row.modelId, contexts)
  return rows.map((row) => rowToModel(row, lookUp))
}

/** All providers at once, unless there is but one model: the registry then reads none of them by itself. */
function readProviderContexts(db: DbOrTx, rows: readonly ModelRow[] = []): ProviderContexts {
  const { contexts, contextOf } = queries(db)
  const providers = rows.length === 1 ? contextOf.all({ providerId: rows[0]!.providerId }) : contexts.all()
  return new Map(
    providers.map(({ id, presetProviderId, defaultChatEndpoint }) => [
      id,
      providerRegistryService.toProviderContext({
        id,
        presetProviderId,
        defaultChatEndpoint: defaultChatEndpoint ?? undefined,
      }),
    ]),
  )
}

function getRegistryBaseline(row: ModelRow, contexts: ProviderContexts): Model | undefined {
  try {
    return toBaseline(
      row.providerId,
      providerRegistryService.lookupModel(row.providerId, row.modelId, contexts),
    )
  } catch (error) {
    logger.warn('Registry baseline lookup failed; preserving model fields as user overrides', {
      id: row.id,
      error,
    })
    return undefined
  }
}

/** After the models that each provider has already. */
function insertRows(tx: Tx, rows: readonly NewModelRow[]): ModelRow[] {
  const inserted: ModelRow[] = []
  for (const [providerId, ofProvider] of Map.groupBy(rows, (row) => row.providerId)) {
    const scope = eq(userModelTable.providerId, providerId)
    for (let start = 0; start < ofProvider.length; start += SQLITE_INSERT_CHUNK) {
      const chunk = ofProvider.slice(start, start + SQLITE_INSERT_CHUNK)
      inserted.push(...insertManyWithOrderKey(tx, userModelTable, chunk, { scope }))
    }
  }
  return inserted
}

function deleteRows(tx: Tx, ids: readonly string[], scope?: ReturnType<typeof eq>): string[] {
  if (!ids.length) return []
  const deleted = tx
    .delete(userModelTable)
    .where(and(isOneOf(userModelTable.id, ids), scope))
    .returning({ id: userModelTable.id })
    .all()
    .map(({ id }) => id)
  pinService.purgeForEntitiesTx(tx, 'model', deleted)
  return deleted
}

function filterReconcileRemovals(tx: Tx, providerId: string, ids: readonly string[]) {
  const rows = queries(tx)
    .byIds.all({ ids: idList(ids) })
    .filter((row) => row.providerId === providerId)
  const defaults = readUserDefaultModelIds(tx)
  const embedding = readEmbeddingModelIds(tx)
  const kept = Map.groupBy(rows, (row) => {
    if (defaults.has(row.id)) return 'user-default model'
    if (isManagedZentriAiDefaultModel(row.providerId, row.modelId)) return 'managed ZentriAI default model'
    if (embedding.has(row.id)) return 'knowledge-base model'
    return row.presetModelId ? undefined : 'custom model'
  })
  const removable = kept.get(undefined) ?? []
  kept.delete(undefined)
  for (const [kind, skipped] of kept) {
    logger.warn(`Skipped ${kind} removal during reconcile`, {
      providerId,
      skippedCount: skipped.length,
      skippedIds: idsOf(skipped),
    })
  }
  const keptIds = new Set<string>([...kept.values()].flat().map((row) => row.id))
  return {
    removable: ids.filter((id) => !keptIds.has(id)),
    presetBacked: new Set(idsOf(removable)),
  }
}

// ---- errors ---------------------------------------------------------------------------------------------

const nameOf = ({ providerId, modelId }: ModelName) => `${providerId}/${modelId}`
const idsOf = (models: readonly { id: string }[]) => models.map((model) => model.id)
const providersOf = (items: readonly { providerId: string }[]) => [
  ...new Set(items.map((item) => item.providerId)),
]

function createModelsSqliteHandlers(items: readonly ModelName[]): ConstraintHandlers {
  const id = items.length === 1 ? nameOf(items[0]!) : `batch(${items.length} items)`
  return {
    ...defaultHandlersFor('Model', id),
    unique: () =>
      DataApiErrorFactory.conflict(
        items.length === 1 ? `Model '${id}' already exists` : 'One or more models already exist',
        'Model',
      ),
    foreignKey: () => DataApiErrorFactory.notFound('Provider', providersOf(items).join(', ')),
  }
}

function assertMayChangeManagedModel({ providerId, modelId }: ModelName, operation: string): void {
  if (!isManagedZentriAiDefaultModel(providerId, modelId)) return
  throw DataApiErrorFactory.invalidOperation(operation, 'the model is managed by the application')
}

const OPEN_FIELDS = ['isEnabled', 'isHidden', 'group', 'notes']

function assertMayPatchManagedModel(name: ModelName, patch: UpdateModelDto): void {
  const closed = Object.keys(patch).filter((field) => !OPEN_FIELDS.includes(field))
  if (closed.length) assertMayChangeManagedModel(name, `change ${closed.join(', ')} of model ${nameOf(name)}`)
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([
    { endpoint: '/models', kind, entityIds },
    { endpoint: '/models/:uniqueModelId*', entityIds },
  ])
}

import { DataApiErrorFactory } from '@shared/data/api/errors'
import { MODEL_IN_USE_AS_DEFAULT_REASON, MODEL_IN_USE_BY_KNOWLEDGE_BASE_REASON } from '@shared/data/model'
import { isNotNull, or } from 'drizzle-orm'

import { application } from '../../core/application'
import { Emitter } from '../../core/lifecycle'
import { notifyDataApiDataChange } from '../api/dataChange'
import { isOneOf } from '../db/dataSource'
import type { DbOrTx } from '../db/DbService'
import { readPreference } from '../db/preferences'
import { agentTable, assistantTable, knowledgeBaseTable } from '../db/schema'

/** Models that something still works with: they are not deleted, and no sync with a provider removes them. */

const DEFAULT_MODEL_KEYS = [
  'chat.default_model_id',
  'feature.quick_assistant.model_id',
  'feature.translate.model_id',
]

export const readUserDefaultModelIds = (db: DbOrTx): Set<string> =>
  new Set(
    DEFAULT_MODEL_KEYS.map((key) => readPreference(db, key)).filter(
      (id): id is string => typeof id === 'string' && id !== '',
    ),
  )

/** A base can't be searched without the model that embedded it. */
export const readEmbeddingModelIds = (db: DbOrTx): Set<string> =>
  new Set(
    db
      .selectDistinct({ id: knowledgeBaseTable.embeddingModelId })
      .from(knowledgeBaseTable)
      .where(isNotNull(knowledgeBaseTable.embeddingModelId))
      .all()
      .map(({ id }) => id!),
  )

export function assertModelsNotInUseTx(
  tx: DbOrTx,
  modelIds: readonly string[],
  nameOperation: (modelId: string) => string,
): void {
  if (!modelIds.length) return
  const defaults = readUserDefaultModelIds(tx)
  const embedding = readEmbeddingModelIds(tx)
  for (const id of modelIds) {
    const reason = defaults.has(id)
      ? MODEL_IN_USE_AS_DEFAULT_REASON
      : embedding.has(id) && MODEL_IN_USE_BY_KNOWLEDGE_BASE_REASON
    if (reason) throw DataApiErrorFactory.invalidOperation(nameOperation(id), reason)
  }
}

// ---- models that go -------------------------------------------------------------------------------------

/** Settings that can do without a model: they name none once theirs is gone. */
const OPTIONAL_MODEL_KEYS = [
  'feature.paintings.default_model_id',
  'topic.naming.model_id',
  'chat.context_settings.compress.model_id',
] as const

interface ModelUsers {
  settings: (typeof OPTIONAL_MODEL_KEYS)[number][]
  assistantIds: string[]
  agentIds: string[]
  knowledgeBaseIds: string[]
}

const agentsLoseModel = new Emitter<readonly string[]>()
export const onAgentsLoseModel = agentsLoseModel.event

/** Whose choice is emptied when these models are deleted. To be read before, and told after the commit. */
export function readModelUsersTx(tx: DbOrTx, modelIds: readonly string[]): ModelUsers {
  const ids = (rows: { id: string }[]) => rows.map(({ id }) => id)
  const { model, planModel, smallModel } = agentTable
  const usesModel = or(...[model, planModel, smallModel].map((column) => isOneOf(column, modelIds)))
  const { modelId } = assistantTable
  const { rerankModelId } = knowledgeBaseTable
  return {
    settings: OPTIONAL_MODEL_KEYS.filter((key) => modelIds.some((id) => id === readPreference(tx, key))),
    assistantIds: ids(
      tx.select({ id: assistantTable.id }).from(assistantTable).where(isOneOf(modelId, modelIds)).all(),
    ),
    agentIds: ids(tx.select({ id: agentTable.id }).from(agentTable).where(usesModel).all()),
    knowledgeBaseIds: ids(
      tx
        .select({ id: knowledgeBaseTable.id })
        .from(knowledgeBaseTable)
        .where(isOneOf(rerankModelId, modelIds))
        .all(),
    ),
  }
}

export function announceLostModels({ settings, assistantIds, agentIds, knowledgeBaseIds }: ModelUsers): void {
  for (const key of settings) void application.get('PreferenceService').set(key, null)
  const tell = (path: '/assistants' | '/knowledge-bases', entityIds: string[]) => {
    if (!entityIds.length) return
    notifyDataApiDataChange([
      { endpoint: path, kind: 'projection', entityIds },
      { endpoint: `${path}/:id`, entityIds },
    ])
  }
  tell('/assistants', assistantIds)
  tell('/knowledge-bases', knowledgeBaseIds)
  if (agentIds.length) agentsLoseModel.fire(agentIds)
}

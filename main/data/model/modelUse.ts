import { DataApiErrorFactory } from '@shared/data/api/errors'
import { MODEL_IN_USE_AS_DEFAULT_REASON, MODEL_IN_USE_BY_KNOWLEDGE_BASE_REASON } from '@shared/data/model'
import { isNotNull } from 'drizzle-orm'

import type { DbOrTx } from '../db/DbService'
import { readPreference } from '../db/preferences'
import { knowledgeBaseTable } from '../db/schema'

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

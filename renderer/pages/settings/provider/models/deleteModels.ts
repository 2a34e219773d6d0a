import { ErrorCode, getInvalidOperationOperation, getInvalidOperationReason } from '@shared/data/api/errors'
import {
  createUniqueModelId,
  MODEL_IN_USE_AS_DEFAULT_REASON,
  MODEL_IN_USE_BY_KNOWLEDGE_BASE_REASON,
  type UniqueModelId,
} from '@shared/data/model'

import { asDataApiError } from '../asDataApiError'

const DELETE = 'delete model '

/** The default model for whose sake a deletion was refused. */
function getModelInUseAsDefaultUniqueModelId(error: unknown): UniqueModelId | undefined {
  const refusal = asDataApiError(error)
  if (!refusal || getInvalidOperationReason(refusal) !== MODEL_IN_USE_AS_DEFAULT_REASON) return undefined
  const operation = getInvalidOperationOperation(refusal) ?? ''
  const [, providerId, modelId] = /^([^/]+)\/(.+)$/s.exec(operation.slice(DELETE.length)) ?? []
  return operation.startsWith(DELETE) && providerId && modelId
    ? createUniqueModelId(providerId, modelId)
    : undefined
}

/** Default models stay, and the others go. Answers those that stayed. */
export async function deleteModelsSkippingDefaults(
  uniqueIds: readonly UniqueModelId[],
  deleteModels: (ids: UniqueModelId[]) => Promise<unknown>,
): Promise<Set<UniqueModelId>> {
  const skipped = new Set<UniqueModelId>()
  const remaining = new Set(uniqueIds)
  while (remaining.size > 0) {
    try {
      await deleteModels([...remaining])
      break
    } catch (error) {
      const id = getModelInUseAsDefaultUniqueModelId(error)
      if (!id || !remaining.delete(id)) throw error
      skipped.add(id)
    }
  }
  return skipped
}

interface ModelOperationMessages {
  modelInUseByKnowledgeBase: string
  modelInUseAsDefault: string
  fallback: string
}

/** The data API says these in words for people. */
const TELLING: readonly string[] = [ErrorCode.INVALID_OPERATION, ErrorCode.CONFLICT, ErrorCode.NOT_FOUND]

export function getModelOperationErrorMessage(error: unknown, messages: ModelOperationMessages): string {
  const refusal = asDataApiError(error)
  if (!refusal) return messages.fallback
  const reason = getInvalidOperationReason(refusal)
  if (reason === MODEL_IN_USE_BY_KNOWLEDGE_BASE_REASON) return messages.modelInUseByKnowledgeBase
  if (reason === MODEL_IN_USE_AS_DEFAULT_REASON) return messages.modelInUseAsDefault
  return TELLING.includes(refusal.code) ? refusal.message : messages.fallback
}

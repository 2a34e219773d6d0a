import type { Assistant } from '@shared/data/assistant'
import type { MessageSnapshot } from '@shared/data/message'
import { type Model, parseUniqueModelId } from '@shared/data/model'

import { application } from '../../../core/application'
import { modelService } from '../../../data/model/ModelService'

/** The models that the user named, else the one of the topic's assistant, else the default one. */
export function resolveModels(mentioned: readonly string[] = [], assistant: Assistant | undefined): Model[] {
  const ids = mentioned.length > 0 ? new Set(mentioned) : [resolveAssistantModelId(assistant)]
  return [...ids].map((id) => {
    const { providerId, modelId } = parseUniqueModelId(id)
    return modelService.getByKey(providerId, modelId)
  })
}

function resolveAssistantModelId(assistant: Assistant | undefined): string {
  if (assistant) {
    if (assistant.modelId) return assistant.modelId
    throw new Error(`Assistant ${assistant.id} has no model configured`)
  }
  const defaultModelId = application.get('PreferenceService').get('chat.default_model_id')
  if (defaultModelId) return defaultModelId
  throw new Error('No default model configured for assistant-less topic')
}

/** Who answers, as it is now: names may change later, or be gone. */
export function buildAssistantMessageSnapshot(
  model: Model,
  assistant: Assistant | undefined,
): MessageSnapshot {
  const { id, name, emoji } = assistant ?? {}
  return {
    ...(id && { id, name, emoji }),
    model: {
      id: parseUniqueModelId(model.id).modelId,
      name: model.name,
      provider: model.providerId,
      ...(model.group && { group: model.group }),
    },
  }
}

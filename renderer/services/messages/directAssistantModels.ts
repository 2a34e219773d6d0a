import type { UniqueModelId } from '@shared/data/model'

import { shareStructure } from '../shareStructure'
import { getMessageListItemModel, type MessageListItem, resolveUniqueModelId } from './messageListItem'

/** A model that has answered a question, in the form in which model pickers show models. */
export interface DirectAssistantModel {
  id: UniqueModelId
  providerId: string
  apiModelId: string
  name: string
  group?: string
  capabilities: never[]
  supportsStreaming: true
  isEnabled: true
  isHidden: false
}

type ModelsByUserId = ReadonlyMap<string, DirectAssistantModel[]>

/** The models that answered each question, by the id of its message, every model once. */
export function getDirectAssistantModelsByUserId(items: readonly MessageListItem[]): ModelsByUserId {
  const modelsByUserId = new Map<string, DirectAssistantModel[]>()
  for (const item of items) {
    const model = getMessageListItemModel(item)
    const id = resolveUniqueModelId(item.modelId, model)
    if (item.role !== 'assistant' || !item.parentId || !model || !id) continue
    const models = modelsByUserId.get(item.parentId) ?? []
    modelsByUserId.set(item.parentId, models)
    if (models.some((known) => known.id === id)) continue
    models.push({
      id,
      providerId: model.provider,
      apiModelId: model.id,
      name: model.name,
      ...(model.group && { group: model.group }),
      capabilities: [],
      supportsStreaming: true,
      isEnabled: true,
      isHidden: false,
    })
  }
  return modelsByUserId
}

/** The previous map when nothing has changed, so that views which hold it don't draw again. */
export function shareDirectAssistantModelsByUserId(
  previous: ModelsByUserId | undefined,
  next: ModelsByUserId,
): ModelsByUserId {
  if (previous?.size !== next.size) return next
  const isSame = [...next].every(([userId, models]) => {
    const known = previous.get(userId)
    return known !== undefined && shareStructure(known, models) === known
  })
  return isSame ? previous : next
}

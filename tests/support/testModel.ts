import type { Model } from '@shared/data/model'
import { createUniqueModelId } from '@shared/data/model/uniqueModelId'

/** A model of which only its name is known. */
export function testModel(apiModelId: string, fields: Partial<Model> = {}): Model {
  const { providerId = 'mine' } = fields
  return {
    id: createUniqueModelId(providerId, apiModelId),
    providerId,
    apiModelId,
    name: apiModelId,
    capabilities: [],
    supportsStreaming: true,
    isEnabled: true,
    isHidden: false,
    ...fields,
  }
}

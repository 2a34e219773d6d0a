import type { Assistant } from '@shared/data/assistant'
import { type Model, parseUniqueModelId } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { KnownError } from '@shared/errors/failureKinds'

import { assistantDataService } from '../../data/assistant/AssistantDataService'
import { modelService } from '../../data/model/ModelService'
import { providerService } from '../../data/provider/ProviderService'
import type { AiRequest } from './AiRequest'

export interface RequestRecords {
  provider: Provider
  model: Model
  assistant?: Assistant
}

/** Who answers a request: the model it names, else the one of its assistant. */
export function getProviderAndModel(request: AiRequest): RequestRecords {
  const assistant = findAssistant(request.assistantId)
  if (request.records) return { ...request.records, assistant }
  const { providerId, modelId } = namesOf(request.uniqueModelId ?? assistant?.modelId)
  if (!providerId) {
    throw new Error('Cannot resolve providerId: not in request and assistant has no model')
  }
  if (!modelId) throw new Error('Cannot resolve modelId: not in request and assistant has no model')
  const provider = providerService.getByProviderId(providerId)
  // Whoever turns a service off wants it to hear nothing more.
  if (!provider.isEnabled) throw new KnownError('provider_disabled', `${provider.name} is turned off`)
  return { provider, model: modelService.getByKey(providerId, modelId), assistant }
}

/** A request may outlive its assistant. */
export function findAssistant(id: string | undefined): Assistant | undefined {
  if (!id) return undefined
  try {
    return assistantDataService.getById(id)
  } catch {
    return undefined
  }
}

function namesOf(uniqueModelId: string | null | undefined): { providerId?: string; modelId?: string } {
  if (!uniqueModelId) return {}
  return uniqueModelId.includes('::') ? parseUniqueModelId(uniqueModelId) : { providerId: uniqueModelId }
}

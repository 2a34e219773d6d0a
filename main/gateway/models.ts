import { formatGatewayModelId } from '@shared/ai/gatewayModelId'
import { isDataApiNotFoundError } from '@shared/data/api/errors'
import { getRawModelId, isGatewayRoutableModel, type Model } from '@shared/data/model'
import {
  isReachable,
  isExternalCliProvider,
  isManagedZentriAiDefaultModel,
  type Provider,
} from '@shared/data/provider'

import { loggerService } from '../core/logger'
import { modelService } from '../data/model/ModelService'
import { providerService } from '../data/provider/ProviderService'
import { RequestError } from './errors'

const logger = loggerService.withContext('ApiGateway')

interface GatewayModel {
  provider: Provider
  model: Model
}

/** Finds the model that a client names: "openai:gpt-4o". Clients must not try again with a name that nobody has. */
export function resolveGatewayModelAddress(address: string): GatewayModel {
  const colon = address.indexOf(':')
  if (colon <= 0 || colon === address.length - 1) {
    throw refused(`Invalid model format: "${address}". Expected "providerId:apiModelId".`)
  }
  const providerId = address.slice(0, colon)
  const apiModelId = address.slice(colon + 1)
  if (isManagedZentriAiDefaultModel(providerId, apiModelId)) {
    throw refused('ZentriAI managed default model is not available through the API gateway')
  }
  const provider = orNothing(() => providerService.getByProviderId(providerId))
  const model = provider?.isEnabled && !isExternalCliProvider(provider) && findModel(providerId, apiModelId)
  if (!provider || !model) throw refused(`Model "${address}" is not available through the API gateway`)
  return { provider, model }
}

function findModel(providerId: string, apiModelId: string): Model | undefined {
  const isMeant = (model: Model | undefined) =>
    model?.isEnabled && isGatewayRoutableModel(model) && getRawModelId(model) === apiModelId
  // Most models are stored under this very name, and a service may offer hundreds.
  const namesake = orNothing(() => modelService.getByKey(providerId, apiModelId))
  return isMeant(namesake) ? namesake : modelService.list({ providerId, enabled: true }).find(isMeant)
}

function orNothing<Value>(read: () => Value): Value | undefined {
  try {
    return read()
  } catch (error) {
    if (isDataApiNotFoundError(error)) return undefined
    throw error
  }
}

const refused = (message: string): RequestError => new RequestError('NOT_FOUND', message)

interface ModelListEntry {
  id: string
  object: 'model'
  created: number
  owned_by: string
}

/** All models that clients may name, in OpenAI's form. */
export function getModels({ offset = 0, limit }: { offset?: number; limit?: number } = {}): {
  object: 'list'
  data: ModelListEntry[]
} {
  const entries = new Map<string, ModelListEntry>()
  const models = providerService
    .list({ enabled: true })
    .filter((provider) => isReachable(provider) && !isExternalCliProvider(provider))
    .flatMap((provider) =>
      modelService.list({ providerId: provider.id, enabled: true }).map((model) => ({ provider, model })),
    )
  for (const { provider, model } of models.filter(({ model }) => isGatewayRoutableModel(model))) {
    const entry = transformModelToOpenAi(model, provider)
    if (entry && !entries.has(entry.id)) entries.set(entry.id, entry)
  }
  const data = [...entries.values()].slice(offset, limit === undefined ? undefined : offset + limit)
  logger.info('Models retrieved', { returned: data.length, discovered: models.length })
  return { object: 'list', data }
}

/** Nothing for a model that the gateway has no name for. */
function transformModelToOpenAi(model: Model, provider: Provider): ModelListEntry | undefined {
  const apiModelId = getRawModelId(model)
  if (provider.id.includes(':') || isManagedZentriAiDefaultModel(provider.id, apiModelId)) return undefined
  return {
    id: formatGatewayModelId(provider.id, apiModelId),
    object: 'model',
    created: Math.floor(Date.now() / 1000),
    owned_by: model.ownedBy ?? (provider.name || provider.id),
  }
}

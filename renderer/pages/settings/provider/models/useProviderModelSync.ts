import {
  type CreateModelDto,
  type EndpointType,
  isNonChatModel,
  type Model,
  MODELS_CREATE_MAX_ITEMS,
  type TokenLimits,
  tokenLimitsOf,
} from '@shared/data/model'
import { getPrimaryEndpoint, type Provider } from '@shared/data/provider'
import { useCallback } from 'react'

import { useModelMutations, useModels } from '@renderer/hooks/models'
import { useProvider } from '@renderer/hooks/providers'
import { useLatest } from '@renderer/hooks/useLatest'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ProviderModelSync')

/** What the registry knows better than a service's own list. */
const REGISTRY_FIELDS = [
  'name',
  'description',
  'group',
  'capabilities',
  'inputModalities',
  'outputModalities',
  'endpointTypes',
  'contextWindow',
  'maxOutputTokens',
  'maxInputTokens',
  'reasoning',
  'pricing',
  'family',
  'ownedBy',
] as const satisfies readonly (keyof Model)[]

const isEmpty = (value: unknown) => value == null || (Array.isArray(value) && value.length === 0)

export function toCreateModelDto(
  providerId: string,
  model: Pick<Model, 'apiModelId' | 'name' | 'group' | 'endpointTypes'> & TokenLimits,
  endpointTypes?: readonly EndpointType[],
): CreateModelDto {
  const types = endpointTypes?.length ? endpointTypes : model.endpointTypes
  return {
    providerId,
    modelId: model.apiModelId,
    name: model.name,
    group: model.group,
    ...tokenLimitsOf(model),
    ...(types?.length && { endpointTypes: [...types] }),
  }
}

async function enrichFetchedModels(providerId: string, fetched: readonly Model[]): Promise<Model[]> {
  const named = fetched.filter(({ name }) => name)
  if (named.length === 0) return []
  const ids = named.map(({ apiModelId }) => apiModelId).filter(Boolean)
  const resolved = await dataApiService.get('/providers/:providerId/models:resolve', {
    params: { providerId },
    query: { ids },
  })
  const known = new Map(resolved.toReversed().map((model) => [model.apiModelId, model]))
  return named.map((model) => {
    const entry = known.get(model.apiModelId)
    return entry ? enrich(model, entry) : model
  })
}

function enrich(model: Model, entry: Model): Model {
  const hasOwnName = !entry.presetModelId && model.name !== model.apiModelId
  const fields = REGISTRY_FIELDS.filter((field) => {
    if (isEmpty(entry[field])) return false
    if (field === 'endpointTypes') return isEmpty(model.endpointTypes)
    return field !== 'name' || !hasOwnName
  })
  const known = Object.fromEntries(fields.map((field) => [field, entry[field]]))
  return { ...model, ...known, ...tokenLimitsOf(model) }
}

/** What the service offers now. */
export async function fetchResolvedProviderModels(providerId: string): Promise<Model[]> {
  logger.info('Fetching provider models via IPC', { providerId })
  try {
    const fetched = await ipcApi.request('ai.provider.model.list', { providerId, throwOnError: true })
    logger.info('Fetched provider models', { providerId, count: fetched.length })
    return await enrichFetchedModels(providerId, fetched)
  } catch (error) {
    logger.error('Failed to fetch and resolve provider models', { providerId, error })
    throw error
  }
}

/** Of the ways in which a chat model can be called, those that the provider has; its usual one when it has none. */
export function resolveCreateModelEndpointTypes(
  provider: Provider | undefined,
  model: Model,
): EndpointType[] | undefined {
  if (!provider || !model.endpointTypes?.length || isNonChatModel(model)) return undefined
  const served = model.endpointTypes.filter((type) => provider.endpointConfigs?.[type])
  return served.length ? served : [getPrimaryEndpoint(provider)]
}

/** Fills the model list of a provider that has none yet from the service itself. */
export function useProviderModelSync(
  providerId: string,
  { existingModels }: { existingModels?: readonly Model[] } = {},
) {
  const { provider } = useProvider(providerId)
  const { models } = useModels({ providerId }, { fetchEnabled: existingModels === undefined })
  const { createModels, isCreating } = useModelMutations()
  const latest = useLatest({ provider, models: existingModels ?? models })

  const syncProviderModels = useCallback(
    async (endpointProvider?: Provider): Promise<readonly Model[]> => {
      const { provider: current, models: local } = latest.current
      logger.info('Checking provider models before sync', { providerId, count: local.length })
      const stored = local.length ? local : await dataApiService.get('/models', { query: { providerId } })
      if (stored.length > 0) {
        logger.info('Skipping provider model creation because models already exist', { providerId })
        return stored
      }
      logger.info('Fetching remote provider models for sync', { providerId })
      const remote = await fetchResolvedProviderModels(providerId)
      if (remote.length === 0) {
        logger.info('No remote provider models were resolved for sync', { providerId })
        return []
      }
      logger.info('Resolved remote provider models for sync', { providerId, count: remote.length })
      const owner = endpointProvider ?? current
      const created = await createInBatches(
        remote.map((model) =>
          toCreateModelDto(providerId, model, resolveCreateModelEndpointTypes(owner, model)),
        ),
        createModels,
      )
      logger.info('Completed provider model sync', { providerId, count: created.length })
      return created
    },
    [providerId, latest, createModels],
  )
  return { syncProviderModels, isSyncingModels: isCreating }
}

/** One after the other, so that the models keep their order. */
export async function createInBatches(
  dtos: readonly CreateModelDto[],
  create: (batch: CreateModelDto[]) => Promise<Model[]>,
): Promise<Model[]> {
  const batchCount = Math.ceil(dtos.length / MODELS_CREATE_MAX_ITEMS)
  logger.info('Creating provider models from resolved remote list', { createCount: dtos.length, batchCount })
  const created: Model[] = []
  for (let start = 0; start < dtos.length; start += MODELS_CREATE_MAX_ITEMS)
    created.push(...(await create(dtos.slice(start, start + MODELS_CREATE_MAX_ITEMS))))
  return created
}

import {
  isEmbeddingModel,
  isNonChatModel,
  isTextToImageModel,
  type Model,
  tokenLimitsOf,
} from '@shared/data/model'
import { type ApiKeyInput, createProviderId, getPrimaryEndpoint, type Provider } from '@shared/data/provider'

import { useAssistants } from '@renderer/hooks/assistants'
import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { useDefaultModel } from '@renderer/hooks/models'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { aiErrorDetail } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('Setup')

interface ServiceInput {
  /** Absent: a service that the user names. */
  provider?: Provider
  name: string
  address: string
  /** Empty: the stored one stays. */
  key: string
}

/** A service that has answered, with the chat models that it offers, the newest first. */
export interface Connection {
  provider: Provider
  offered: Model[]
  /** Models that make pictures or read documents for searching: taken without asking, so that those pages work, too. */
  helpers?: Model[]
}

/** How a service is connected, and its models taken into use. Both steps reject when they fail. */
export function useConnection() {
  const invalidate = useInvalidateCache()
  const { defaultModel, setDefaultModel, paintingModel, setPaintingModel } = useDefaultModel()
  const { assistants, updateAssistant } = useAssistants()

  /**
   * Stores what was entered and asks the service for its models. Of one that doesn't answer nothing is kept; the old
   * key and address stay.
   */
  const connect = async (input: ServiceInput): Promise<Connection> => {
    const { provider: known } = input
    const stored = await store(input)
    const { apiKeys } = stored
    const added = known && input.key.trim() ? newKey(input.key) : undefined
    try {
      // The old keys must not answer for the new one.
      if (added) await setKeys(stored, [added, ...apiKeys.map((key) => ({ ...key, isEnabled: false }))])
      const models = await listModels(stored)
      const provider = added
        ? await setKeys(stored, [{ id: added.id, isEnabled: true }, ...apiKeys.slice(1)])
        : stored
      return {
        provider,
        offered: models.filter((model) => !isNonChatModel(model)),
        helpers: HELPERS.flatMap((isHelper) => models.filter(isHelper).slice(0, FEW_HELPERS)),
      }
    } catch (error) {
      if (added) await undo(() => setKeys(stored, apiKeys))
      if (!known) await undo(() => remove(stored))
      else if (stored !== known) await undo(() => setEndpoints(known, known.endpointConfigs))
      throw error
    } finally {
      await invalidate(['/providers', '/providers/*'])
    }
  }

  /** The chosen models, and no others of this service, are offered in chats from now on. */
  const adoptModels = async (
    { provider, offered, helpers = [] }: Connection,
    modelIds: readonly string[],
  ): Promise<void> => {
    const params = { providerId: provider.id }
    const stored = await dataApiService.get('/models', { query: params })
    const known = new Set(stored.map(({ apiModelId }) => apiModelId))
    const listed = new Map([...offered, ...helpers].map((model) => [model.apiModelId, model]))
    const wanted = new Set([...modelIds, ...helpers.map(({ apiModelId }) => apiModelId)])
    const models = await dataApiService.post('/providers/:providerId/models:reconcile', {
      params,
      body: {
        toAdd: [...wanted]
          .filter((id) => !known.has(id))
          .map((modelId) => {
            const model = listed.get(modelId)
            return {
              ...params,
              modelId,
              name: model?.name,
              group: model?.group,
              ...(model && tokenLimitsOf(model)),
            }
          }),
        toRemove: [],
      },
    })
    const dropped = stored.filter((model) => !isNonChatModel(model) && !modelIds.includes(model.apiModelId))
    const isDropped = (id: string) => dropped.some((model) => model.id === id)
    let standard = defaultModel && !isDropped(defaultModel.id) ? defaultModel : undefined
    if (!standard) {
      standard = models.find(({ apiModelId }) => apiModelId === modelIds[0])!
      await setDefaultModel(standard)
    }
    const painter = paintingModel ? undefined : models.find(isTextToImageModel)
    if (painter) await setPaintingModel(painter)
    // An assistant without a model could not answer.
    const silent = assistants.filter(({ modelId }) => !modelId || isDropped(modelId))
    await Promise.all(silent.map(({ id }) => updateAssistant(id, { modelId: standard.id })))
    // Reconciling would keep those that the registry doesn't know.
    const ids = dropped.map(({ id }) => id)
    if (ids.length) await dataApiService.delete('/models', { query: { ids } })
    // Last, since the chats open as soon as there is a model to talk to.
    await dataApiService.patch('/providers/:providerId', { params, body: { isEnabled: true } })
    await invalidate(['/models', '/models/*', '/providers', '/providers/*'])
  }

  return { connect, adoptModels }
}

async function store({ provider, name, address, key }: ServiceInput): Promise<Provider> {
  if (!provider) {
    return dataApiService.post('/providers', {
      body: {
        providerId: createProviderId(name),
        name: name.trim(),
        defaultChatEndpoint: 'openai-chat-completions',
        endpointConfigs: { 'openai-chat-completions': { baseUrl: address.trim() } },
        apiKeys: key.trim() ? [newKey(key)] : [],
      },
    })
  }
  const endpoint = getPrimaryEndpoint(provider)
  const known = provider.endpointConfigs?.[endpoint]
  if (address.trim() === known?.baseUrl) return provider
  return setEndpoints(provider, {
    ...provider.endpointConfigs,
    [endpoint]: { ...known, baseUrl: address.trim() },
  })
}

const setEndpoints = (
  { id: providerId }: Provider,
  endpointConfigs: Provider['endpointConfigs'],
): Promise<Provider> =>
  dataApiService.patch('/providers/:providerId', { params: { providerId }, body: { endpointConfigs } })

const newKey = (key: string) => ({ id: crypto.randomUUID(), key: key.trim(), isEnabled: true })

const setKeys = ({ id: providerId }: Provider, keys: ApiKeyInput[]): Promise<Provider> =>
  dataApiService.put('/providers/:providerId/api-keys', { params: { providerId }, body: { keys } })

const remove = ({ id: providerId }: Provider) =>
  dataApiService.delete('/providers/:providerId', { params: { providerId } })

async function undo(step: () => Promise<unknown>): Promise<void> {
  try {
    await step()
  } catch (error) {
    // The reason why the service did not answer matters more.
    logger.warn('Failed to take back what was entered for a service that did not answer', error)
  }
}

async function listModels({ id: providerId, modelListSource }: Provider): Promise<Model[]> {
  const listed = await ipcApi
    .request('ai.provider.model.list', { providerId, throwOnError: true })
    .catch((error: unknown) => {
      // Such a service keeps no list, but may answer all the same; the user types the model's name.
      if (NO_LIST.includes(statusOf(error) ?? 0)) return []
      throw error
    })
  if (listed.length === 0) return []
  if (modelListSource === 'registry') await askOne(listed)
  const resolved = await dataApiService.get('/providers/:providerId/models:resolve', {
    params: { providerId },
    query: { ids: listed.map(({ apiModelId }) => apiModelId) },
  })
  const told = new Map(listed.map((model) => [model.apiModelId, model]))
  return resolved.map((model) => {
    const own = told.get(model.apiModelId)!
    return { ...model, group: own.group ?? model.group, ...tokenLimitsOf(own) }
  })
}

/** The list of some services comes with the program; only a question tells whether the service is there and takes the key. */
async function askOne(models: readonly Model[]): Promise<void> {
  const model = models.find((candidate) => !isNonChatModel(candidate))
  if (!model) return
  await ipcApi.request('ai.provider.model.check', { uniqueModelId: model.id }).catch((error: unknown) => {
    // What it says against this one model doesn't matter yet.
    if (statusOf(error) === undefined || isKeyRefused(error)) throw error
  })
}

const HELPERS = [isEmbeddingModel, isTextToImageModel]
/** Of each kind; some services have hundreds. */
const FEW_HELPERS = 8

const NO_LIST = [404, 405, 501]

const statusOf = (error: unknown): number | undefined => {
  const status = aiErrorDetail(error)?.['statusCode']
  return typeof status === 'number' ? status : undefined
}

/** The service has answered, and refused the key. */
export const isKeyRefused = (error: unknown): boolean => [401, 403].includes(statusOf(error) ?? 0)

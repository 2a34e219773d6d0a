import { modelApi } from '@shared/data/api/models'
import { DataApiErrorFactory, SuccessStatus } from '@shared/data/api/errors'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'

import { implementApi } from '../api/implementApi'
import { providerRegistryService } from '../provider/ProviderRegistryService'
import { modelService } from './ModelService'

export const modelHandlers = implementApi(modelApi, {
  '/models': {
    GET: ({ query }) => modelService.list(query),
    POST: ({ body }) => modelService.create(modelService.enrichCreateItems(body)),
    PATCH: ({ body }) =>
      modelService.bulkUpdate(
        body.map(({ uniqueModelId, patch }) => ({ ...parseUniqueModelId(uniqueModelId), patch })),
      ),
    DELETE: ({ query }) => modelService.bulkDelete(query.ids.map(parseUniqueModelId)),
  },
  '/models/:uniqueModelId*': {
    GET: ({ params }) => modelService.getByKey(...keyOf(params)),
    PATCH: ({ params, body }) => modelService.update(...keyOf(params), body),
    DELETE: ({ params }) => modelService.delete(...keyOf(params)),
  },
  '/providers/:providerId/models:reconcile': {
    POST: ({ params: { providerId }, body: { toAdd, toRemove } }) => {
      for (const dto of toAdd) {
        if (dto.providerId !== providerId) {
          throw mismatch('providerId', `toAdd item providerId '${dto.providerId}'`, providerId)
        }
      }
      for (const id of toRemove) {
        if (parseUniqueModelId(id).providerId !== providerId) {
          throw mismatch('toRemove', `'${id}' providerId`, providerId)
        }
      }
      const items = { toAdd: modelService.enrichCreateItems(toAdd), toRemove }
      return { status: SuccessStatus.OK, data: modelService.reconcileForProvider(providerId, items) }
    },
  },
  '/providers/:providerId/models:resolve': {
    GET: ({ params, query }) => providerRegistryService.resolveModels(params.providerId, query.ids ?? []),
  },
  '/providers/:providerId/models/:modelId*/image-generation-support': {
    GET: ({ params }) => providerRegistryService.getImageGenerationSupport(params.providerId, params.modelId),
  },
})

function keyOf({ uniqueModelId }: { uniqueModelId: string }): [providerId: string, modelId: string] {
  if (!isUniqueModelId(uniqueModelId)) {
    const message = `'${uniqueModelId}' is not a unique model id`
    throw DataApiErrorFactory.validation({ uniqueModelId: [message] }, message)
  }
  const { providerId, modelId } = parseUniqueModelId(uniqueModelId)
  return [providerId, modelId]
}

const mismatch = (field: string, subject: string, providerId: string) =>
  DataApiErrorFactory.validation({ [field]: [`${subject} does not match URL providerId '${providerId}'`] })

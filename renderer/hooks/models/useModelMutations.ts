import type { CreateModelDto, Model, UniqueModelId, UpdateModelDto } from '@shared/data/model'
import { createUniqueModelId } from '@shared/data/model/uniqueModelId'
import { useMemo } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

import { useMutation } from '../dataApi'
import { logFailure } from '../logFailure'

const logger = loggerService.withContext('useModels')

const options = { refresh: ['/models'] }

/** Adds, changes and removes configured models. Every operation rejects with the data API's error. */
export function useModelMutations() {
  const create = useMutation('POST', '/models', options)
  const remove = useMutation('DELETE', '/models/:uniqueModelId*', options)
  const removeMany = useMutation('DELETE', '/models', options)
  const update = useMutation('PATCH', '/models/:uniqueModelId*', options)
  const updateMany = useMutation('PATCH', '/models', options)

  const triggers = [
    create.trigger,
    remove.trigger,
    removeMany.trigger,
    update.trigger,
    updateMany.trigger,
  ] as const
  const [createTrigger, removeTrigger, removeManyTrigger, updateTrigger, updateManyTrigger] = triggers
  const operations = useMemo(
    () => ({
      async createModel(dto: CreateModelDto): Promise<Model> {
        const { providerId, modelId } = dto
        const writing = createTrigger({ body: [dto] })
        const [model] = await logFailure(logger, 'Failed to create model', { providerId, modelId }, writing)
        return model!
      },
      createModels: (dtos: CreateModelDto[]): Promise<Model[]> =>
        logFailure(logger, 'Failed to create models', { count: dtos.length }, createTrigger({ body: dtos })),
      async deleteModel(providerId: string, modelId: string): Promise<void> {
        const params = { uniqueModelId: createUniqueModelId(providerId, modelId) }
        await logFailure(logger, 'Failed to delete model', { providerId, modelId }, removeTrigger({ params }))
      },
      async deleteModels(ids: UniqueModelId[]): Promise<void> {
        const writing = removeManyTrigger({ query: { ids } })
        await logFailure(logger, 'Failed to bulk delete models', { count: ids.length }, writing)
      },
      async updateModel(providerId: string, modelId: string, changes: UpdateModelDto): Promise<void> {
        const params = { uniqueModelId: createUniqueModelId(providerId, modelId) }
        const writing = updateTrigger({ params, body: changes })
        await logFailure(logger, 'Failed to update model', { providerId, modelId }, writing)
      },
      updateModels: (items: { uniqueModelId: UniqueModelId; patch: UpdateModelDto }[]): Promise<Model[]> =>
        logFailure(
          logger,
          'Failed to bulk update models',
          { count: items.length },
          updateManyTrigger({ body: items }),
        ),
    }),
    [createTrigger, removeTrigger, removeManyTrigger, updateTrigger, updateManyTrigger],
  )
  return {
    ...operations,
    isCreating: create.isLoading,
    createError: create.error,
    isDeleting: remove.isLoading,
    deleteError: remove.error,
    isBulkDeleting: removeMany.isLoading,
    bulkDeleteError: removeMany.error,
    isUpdating: update.isLoading,
    updateError: update.error,
    isBulkUpdating: updateMany.isLoading,
    bulkUpdateError: updateMany.error,
  }
}

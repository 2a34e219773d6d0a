import { isManagedZentriAiDefaultModel, type Provider } from '@shared/data/provider'
import type { Model, UniqueModelId } from '@shared/data/model'
import { useMemo, useRef, useState } from 'react'

import { useModelMutations, useModels } from '@renderer/hooks/models'
import { useProvider } from '@renderer/hooks/providers'
import { formatErrorMessage } from '@renderer/services/errors'

import { enableProviderWhenModelsAvailable } from '../enableProviderWhenModelsAvailable'
import { useDefaultModelIds } from '../useDefaultModelIds'
import { useModelDeletion } from '../useModelDeletion'
import {
  createInBatches,
  fetchResolvedProviderModels,
  resolveCreateModelEndpointTypes,
  toCreateModelDto,
} from '../useProviderModelSync'

/** What a service offers beside what the user has taken from it. */
export function useProviderModelPullReconcile(provider: Provider) {
  const providerId = provider.id
  const { models: localModels } = useModels({ providerId })
  const { enableProvider } = useProvider(providerId)
  const { createModels } = useModelMutations()
  const deleteModels = useModelDeletion()
  const allDefaultIds = useDefaultModelIds()
  const [pullReconcileDrawerOpen, setIsOpen] = useState(false)
  const [isLoadingModels, setIsLoading] = useState(false)
  const [isApplyingPullReconcile, setIsApplying] = useState(false)
  const [loadErrorMessage, setLoadError] = useState<string>()
  const [allModels, setAllModels] = useState<readonly Model[]>([])

  const defaultModelIds = useMemo(
    () =>
      new Set(
        localModels.flatMap(({ id, apiModelId }) =>
          allDefaultIds.has(id) || isManagedZentriAiDefaultModel(providerId, apiModelId) ? id : [],
        ),
      ),
    [localModels, allDefaultIds, providerId],
  )
  /** Models of the user's own are not listed anywhere, so that says nothing about them. */
  const staleModelIds = useMemo(() => {
    const offered = new Set(allModels.map(({ id }) => id))
    const isStale = ({ id, presetModelId }: Model) =>
      presetModelId !== undefined && !offered.has(id) && !defaultModelIds.has(id)
    // An empty answer is more often a mistake of the service than the end of all its models.
    return new Set(allModels.length ? localModels.filter(isStale).map(({ id }) => id) : [])
  }, [allModels, localModels, defaultModelIds])

  /** Closing the list drops what is on its way: it may come from an address that has been changed since. */
  const awaited = useRef<Promise<readonly Model[]>>(undefined)
  const reloadModels = async (): Promise<void> => {
    setIsLoading(true)
    setLoadError(undefined)
    const loading = fetchResolvedProviderModels(providerId)
    awaited.current = loading
    try {
      const models = await loading
      if (awaited.current === loading) setAllModels(models)
    } catch (error) {
      if (awaited.current === loading) setLoadError(formatErrorMessage(error))
    } finally {
      if (awaited.current === loading) setIsLoading(false)
    }
  }
  const applying = async (change: () => Promise<unknown>): Promise<void> => {
    setIsApplying(true)
    try {
      await change()
    } finally {
      setIsApplying(false)
    }
  }
  const pick = (ids: ReadonlySet<UniqueModelId>) => localModels.filter(({ id }) => ids.has(id))

  return {
    pullReconcileDrawerOpen,
    isBusy: isLoadingModels || isApplyingPullReconcile,
    isLoadingModels,
    isApplyingPullReconcile,
    loadErrorMessage,
    allModels,
    localModels,
    defaultModelIds,
    staleModelIds,
    openPullReconcile: () => {
      setIsOpen(true)
      void reloadModels()
    },
    closePullReconcile: () => {
      awaited.current = undefined
      setIsLoading(false)
      setIsOpen(false)
    },
    reloadModels,
    /** Rejects when they can't be stored. */
    addModels: (models: readonly Model[]) =>
      applying(async () => {
        const dtos = models.map((model) =>
          toCreateModelDto(providerId, model, resolveCreateModelEndpointTypes(provider, model)),
        )
        const created = await createInBatches(dtos, createModels)
        await enableProviderWhenModelsAvailable(provider, enableProvider, created.length, 'model-pull')
      }),
    removeModels: (ids: ReadonlySet<UniqueModelId>) => applying(() => deleteModels(pick(ids))),
    cleanStaleModels: () => applying(() => deleteModels(pick(staleModelIds))),
  }
}

import type { Model, UniqueModelId } from '@shared/data/model'
import type { SWRConfiguration } from 'swr'

import { useQuery } from '../dataApi'

const EMPTY_MODELS: readonly Model[] = Object.freeze([])

interface ModelFilter {
  providerId?: string
  enabled?: boolean
  capability?: Model['capabilities'][number]
}

/** The configured models, all or those that match the query. */
export function useModels(
  query?: ModelFilter,
  { fetchEnabled, fetchOptions }: { fetchEnabled?: boolean; fetchOptions?: SWRConfiguration } = {},
) {
  const options = { query, enabled: fetchEnabled, fetchOptions }
  const { data, isLoading, error, refetch } = useQuery('/models', options)
  return { models: data ?? EMPTY_MODELS, isLoading, error, refetch }
}

export function useModelById(uniqueModelId: UniqueModelId | '' | null | undefined) {
  const { data, isLoading, error, refetch, mutate } = useQuery('/models/:uniqueModelId*', {
    params: { uniqueModelId: uniqueModelId ?? '' },
    enabled: Boolean(uniqueModelId),
    fetchOptions: { keepPreviousData: false },
  })
  return { model: data, isLoading, error, refetch, mutate }
}

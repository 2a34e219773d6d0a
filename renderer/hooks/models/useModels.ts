import type { Model, UniqueModelId } from '@shared/data/model'
import type { SWRConfiguration } from 'swr'

import { useQuery } from '../dataApi'

const EMPTY_MODELS: readonly Model[] = Object.freeze([])

interface ModelFilter {
  providerId?: string
  enabled?: boolean
  capability?: Model['capabilities'][number]
}

/** The configured models, all or those that fit. */
export function useModels(
  query?: ModelFilter,
  { fetchEnabled, fetchOptions }: { fetchEnabled?: boolean; fetchOptions?: SWRConfiguration } = {},
) {
  const { data, isLoading, refetch } = useQuery('/models', { query, enabled: fetchEnabled, fetchOptions })
  return { models: data ?? EMPTY_MODELS, isLoading, refetch }
}

export function useModelById(uniqueModelId: UniqueModelId | '' | null | undefined) {
  const { data, isLoading, error, refetch, mutate } = useQuery('/models/:uniqueModelId*', {
    params: { uniqueModelId: uniqueModelId ?? '' },
    enabled: Boolean(uniqueModelId),
    fetchOptions: { keepPreviousData: false },
  })
  return { model: data, isLoading, error, refetch, mutate }
}

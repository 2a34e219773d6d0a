import type { CreateProviderDto, Provider } from '@shared/data/provider'
import { useCallback } from 'react'
import type { SWRConfiguration } from 'swr'

import { loggerService } from '@renderer/services/LoggerService'

import { useMutation, useQuery } from '../dataApi'
import { logFailure } from '../logFailure'
import { useProviderMutations } from './providerMutations'
import { useProviderById } from './providerQueries'

const logger = loggerService.withContext('useProviders')

const EMPTY_PROVIDERS: readonly Provider[] = Object.freeze([])
const options = { refresh: ['/providers'] }

/** The configured providers in the user's order, and the way to add one. */
export function useProviders(
  query?: { enabled?: boolean },
  { enabled, fetchOptions }: { enabled?: boolean; fetchOptions?: SWRConfiguration } = {},
) {
  const { data, isLoading, error, refetch } = useQuery('/providers', { query, enabled, fetchOptions })
  const { trigger, isLoading: isCreating, error: createError } = useMutation('POST', '/providers', options)
  const createProvider = useCallback(
    (dto: CreateProviderDto): Promise<Provider> => {
      const { providerId } = dto
      return logFailure(logger, 'Failed to create provider', { providerId }, trigger({ body: dto }))
    },
    [trigger],
  )
  const providers = data ?? EMPTY_PROVIDERS
  return { providers, isLoading, error, refetch, createProvider, isCreating, createError }
}

/** One provider and the way to change it. */
export function useProvider(providerId: string | null | undefined) {
  return { ...useProviderById(providerId), ...useProviderMutations(providerId ?? '') }
}

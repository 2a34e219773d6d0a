import type { Provider } from '@shared/data/provider'
import { getProviderLabelKey } from '@shared/data/provider/labels'
import { isSystemProviderId, LOCAL_EMBEDDING_PROVIDER_ID } from '@shared/data/provider/systemProviders'

import i18n from '@renderer/i18n'

import { useQuery } from '../dataApi'

export function useProviderById(providerId: string | null | undefined) {
  const { data, isLoading, error, refetch } = useQuery('/providers/:providerId', {
    params: { providerId: providerId ?? '' },
    enabled: Boolean(providerId),
    fetchOptions: { keepPreviousData: false },
  })
  return { provider: data, isLoading, error, refetch }
}

/** The authentication settings of a provider, without the tokens of a sign-in. */
export const useProviderAuthConfig = (providerId: string) =>
  useQuery('/providers/:providerId/auth-config', { params: { providerId }, enabled: Boolean(providerId) })

/** The API keys of a provider in clear text, only for the page that edits them. */
export const useProviderApiKeys = (providerId: string) =>
  useQuery('/providers/:providerId/api-keys', { params: { providerId } })

/** The preset that ships with the application for a provider; only the given fields. */
export const useProviderPreset = (
  providerId: string | null | undefined,
  fields: ('endpointConfigs' | 'models')[],
) =>
  useQuery('/providers/:providerId/preset', {
    params: { providerId: providerId ?? '' },
    query: { fields },
    enabled: Boolean(providerId),
  })

type Named = Pick<Provider, 'id' | 'name'>

/** Display name of a provider, which is translated for those that ship with the application. */
export function getProviderDisplayName(provider: Named | null | undefined): string {
  if (!provider) return ''
  const isShipped = isSystemProviderId(provider.id) || provider.id === LOCAL_EMBEDDING_PROVIDER_ID
  return isShipped ? i18n.t(getProviderLabelKey(provider.id)) : provider.name
}

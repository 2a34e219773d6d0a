import {
  getProviderHostTopology,
  isAnthropicProvider,
  isVertexProvider,
  type Provider,
} from '@shared/data/provider'
import { useMemo, useState } from 'react'

import { useProviderAuthConfig } from '@renderer/hooks/providers'

import { buildHostEndpointPreviews } from './hostPreviews'

interface Hosts {
  apiHost: string
  anthropicApiHost: string
  apiVersion: string
}

/** What is typed into the host fields. News of the stored values replace only what nobody has touched. */
export function useProviderEndpoints(provider: Provider | undefined) {
  const { primaryEndpoint, primaryBaseUrl, anthropicBaseUrl } = getProviderHostTopology(provider)
  const stored: Hosts = {
    apiHost: primaryBaseUrl,
    anthropicApiHost: anthropicBaseUrl,
    apiVersion: provider?.settings.apiVersion ?? '',
  }
  const [state, setState] = useState({ id: provider?.id, seen: stored, edited: stored })
  let { edited } = state
  const names = Object.keys(stored) as (keyof Hosts)[]
  if (state.id !== provider?.id || names.some((name) => state.seen[name] !== stored[name])) {
    const isOther = state.id !== provider?.id
    edited = Object.fromEntries(
      names.map((name) => [name, isOther || edited[name] === state.seen[name] ? stored[name] : edited[name]]),
    ) as unknown as Hosts
    setState({ id: provider?.id, seen: stored, edited })
  }
  const setterOf = (name: keyof Hosts) => (value: string) =>
    setState((current) => ({ ...current, edited: { ...current.edited, [name]: value } }))

  return {
    ...edited,
    setApiHost: setterOf('apiHost'),
    setAnthropicApiHost: setterOf('anthropicApiHost'),
    setApiVersion: setterOf('apiVersion'),
    primaryEndpoint,
    providerApiHost: primaryBaseUrl,
    providerAnthropicHost: anthropicBaseUrl,
    isVertexProvider: provider !== undefined && isVertexProvider(provider),
    isAnthropicProvider: provider !== undefined && isAnthropicProvider(provider),
  }
}

interface PreviewInput {
  provider: Provider | undefined
  apiHost: string
  anthropicApiHost: string
  defaultApiHost: string | undefined
}

export function useProviderHostPreview({
  provider,
  apiHost,
  anthropicApiHost,
  defaultApiHost,
}: PreviewInput) {
  const { data: authConfig } = useProviderAuthConfig(provider?.id ?? '')
  return useMemo(() => {
    if (!provider) return { hostPreview: '', anthropicHostPreview: '', isApiHostResettable: false }
    const { primaryEndpoint, anthropicBaseUrl } = getProviderHostTopology(provider)
    return {
      ...buildHostEndpointPreviews({
        provider,
        authConfig,
        primaryEndpoint,
        apiHost,
        anthropicApiHost,
        providerAnthropicHost: anthropicBaseUrl,
      }),
      isApiHostResettable: Boolean(defaultApiHost) && defaultApiHost !== apiHost,
    }
  }, [provider, authConfig, apiHost, anthropicApiHost, defaultApiHost])
}

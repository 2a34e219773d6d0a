import { hasAddress } from '@shared/data/provider'
import { useMemo } from 'react'

import { isChatModel, useModels } from '@renderer/hooks/models'
import { useProviders } from '@renderer/hooks/providers'

/** The models that can answer in a chat: those of the services that are connected. */
export function useChatModels() {
  const allModels = useModels({ enabled: true })
  const allProviders = useProviders({ enabled: true })
  const { models, refetch: refetchModels } = allModels
  const { providers, refetch: refetchProviders } = allProviders
  const isLoading = allModels.isLoading || allProviders.isLoading
  const error = allModels.error ?? allProviders.error
  return useMemo(() => {
    const connected = new Map(providers.filter(hasAddress).map((provider) => [provider.id, provider]))
    return {
      models: models.filter(
        (model) => !model.isHidden && isChatModel(model) && connected.has(model.providerId),
      ),
      providers: connected,
      isLoading,
      error,
      refetch: () => Promise.all([refetchModels(), refetchProviders()]),
    }
  }, [models, providers, isLoading, error, refetchModels, refetchProviders])
}

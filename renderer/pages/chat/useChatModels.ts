import { isNonChatModel } from '@shared/data/model'
import { useMemo } from 'react'

import { useModels } from '@renderer/hooks/models'
import { useProviders } from '@renderer/hooks/providers'

import { hasAddress } from '../setup/services'

/** The models that can answer in a chat: those of the services that are connected. */
export function useChatModels() {
  const { models, isLoading: areModelsLoading } = useModels({ enabled: true })
  const { providers, isLoading } = useProviders({ enabled: true })
  return useMemo(() => {
    const connected = new Map(providers.filter(hasAddress).map((provider) => [provider.id, provider]))
    return {
      models: models.filter(
        (model) => !model.isHidden && !isNonChatModel(model) && connected.has(model.providerId),
      ),
      providers: connected,
      isLoading: areModelsLoading || isLoading,
    }
  }, [models, providers, areModelsLoading, isLoading])
}

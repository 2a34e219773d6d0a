import {
  isGatewayRoutableModel,
  isNonChatModel,
  isUniqueModelId,
  type Model,
  parseUniqueModelId,
} from '@shared/data/model'
import { type CodeCli, isApiGatewayProviderId } from '@shared/data/preference'
import {
  isExternalCliProvider,
  isLoginBasedProvider,
  isZentriAIProvider,
  type Provider,
} from '@shared/data/provider'
import { useCallback, useMemo } from 'react'

import { useModels } from '@renderer/hooks/models'
import { getProviderDisplayName } from '@renderer/hooks/providers'

import { modelSupportsCliTool, providerBaseUrls } from '../config/addresses'
import { resolveCliConfigApplyContext } from '../config/writing'
import type { ToolProviderConfig } from '../tools/toolState'

/** Which providers and models a tool can use, and what they are called. */
export function useConfigMetadata(
  selectedCliTool: CodeCli,
  providers: readonly Provider[],
  areProvidersLoading: boolean,
) {
  const { models, isLoading } = useModels({ enabled: true })
  const modelsById = useMemo(() => new Map(models.map((model) => [model.id, model])), [models])
  const gatewayModelsById = useMemo(() => {
    const served = new Set(
      providers
        .filter(
          (provider) =>
            provider.isEnabled && !isExternalCliProvider(provider) && !isZentriAIProvider(provider),
        )
        .map(({ id }) => id),
    )
    const routable = models.filter((model) => served.has(model.providerId) && isGatewayRoutableModel(model))
    return new Map(routable.map((model) => [model.id, model]))
  }, [providers, models])

  const filterProviders = useCallback(
    (list: readonly Provider[]) =>
      list.filter(
        (provider) =>
          provider.isEnabled &&
          !isZentriAIProvider(provider) &&
          !isLoginBasedProvider(provider) &&
          providerBaseUrls(provider, selectedCliTool).length > 0,
      ),
    [selectedCliTool],
  )

  const makeModelFilter = useCallback(
    (providerId: string) => {
      const provider = providers.find(({ id }) => id === providerId)
      return (model: Model): boolean => {
        if (isNonChatModel(model)) return false
        if (isApiGatewayProviderId(providerId)) return gatewayModelsById.has(model.id)
        return (
          model.providerId === providerId &&
          provider !== undefined &&
          modelSupportsCliTool(selectedCliTool, model, provider)
        )
      }
    },
    [selectedCliTool, providers, gatewayModelsById],
  )

  const resolveProviderMetaForTool = useCallback(
    (cliTool: CodeCli, provider: Provider, settings: ToolProviderConfig | undefined) => {
      const models = isApiGatewayProviderId(provider.id) ? gatewayModelsById : undefined
      const modelId =
        settings && resolveCliConfigApplyContext(cliTool, provider.id, settings, models)?.modelId
      const modelName = isUniqueModelId(modelId)
        ? (modelsById.get(modelId)?.name ?? parseUniqueModelId(modelId).modelId)
        : undefined
      return { providerName: getProviderDisplayName(provider), modelName }
    },
    [gatewayModelsById, modelsById],
  )

  return {
    filterProviders,
    makeModelFilter,
    resolveProviderMetaForTool,
    modelsById,
    gatewayModelsById,
    isGatewayModelsLoading: isLoading || areProvidersLoading,
  }
}

export type ConfigMetadata = ReturnType<typeof useConfigMetadata>

import type { UniqueModelId } from '@shared/data/model'
import { type CodeCli, isApiGatewayProviderId } from '@shared/data/preference'
import type { Provider } from '@shared/data/provider'
import { useCallback } from 'react'

import type { CliConnection } from '../config/tools'
import { cliConfigConnectionMatchesProvider, readProviderApiKeys, toToolModelName } from '../config/writing'
import type { ConfigMetadata } from './useConfigMetadata'

/** Asks whether a tool's files lead to a provider, and to the model if one is given. */
export const useConnectionMatch = (modelsById: ConfigMetadata['modelsById'], gatewayKey: string) =>
  useCallback(
    async (
      cliTool: CodeCli,
      provider: Provider,
      connection: CliConnection,
      modelId: UniqueModelId | null,
    ): Promise<boolean> => {
      const isGateway = isApiGatewayProviderId(provider.id)
      const model = modelId ? modelsById.get(modelId) : undefined
      const keys = isGateway
        ? [{ key: gatewayKey, isEnabled: gatewayKey !== '' }]
        : await readProviderApiKeys(provider.id)
      const expected = model && toToolModelName(model, isGateway)
      return cliConfigConnectionMatchesProvider(cliTool, connection, provider, keys, expected)
    },
    [modelsById, gatewayKey],
  )

export type ConnectionMatch = ReturnType<typeof useConnectionMatch>

import { formatGatewayModelId } from '@shared/ai/gatewayModelId'
import { getRawModelId, isGatewayRoutableModel } from '@shared/data/model'
import { isReachable, isExternalCliProvider, isManagedZentriAiDefaultModel } from '@shared/data/provider'

import { useDefaultModel, useModels } from '@renderer/hooks/models'
import { useProviders } from '@renderer/hooks/providers'

/** One of the person's own models as other programs name it; at best the one that chats use. */
export function useExampleModel(): string {
  const { defaultModel } = useDefaultModel()
  const { models } = useModels({ enabled: true })
  const { providers } = useProviders({ enabled: true })
  const reachable = new Set(
    providers
      .filter((provider) => isReachable(provider) && !isExternalCliProvider(provider))
      .map(({ id }) => id),
  )
  const model = [...(defaultModel ? [defaultModel] : []), ...models].find(
    (one) =>
      isGatewayRoutableModel(one) &&
      reachable.has(one.providerId) &&
      !one.providerId.includes(':') &&
      !isManagedZentriAiDefaultModel(one.providerId, getRawModelId(one)),
  )
  return model ? formatGatewayModelId(model.providerId, getRawModelId(model)) : 'openai:gpt-5'
}

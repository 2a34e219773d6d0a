import { formatGatewayModelId } from '@shared/ai/gatewayModelId'
import { getRawModelId, type Model, parseUniqueModelId } from '@shared/data/model'
import { isExternalCliProvider, type Provider } from '@shared/data/provider'

import { application } from '../../core/application'
import { modelService } from '../../data/model/ModelService'
import { providerService } from '../../data/provider/ProviderService'

/** How the agent's program reaches its models. */
export interface ModelRoute {
  branch: 'external-cli' | 'gateway' | 'direct'
  /** By which name the program asks for the model. */
  model: string
  env: Record<string, string>
  /** Nobody takes this way any more. */
  close(): void
}

export async function resolveClaudeCodeRuntimeRoute(sessionId: string, modelId: string): Promise<ModelRoute> {
  const { provider, model } = getModel(modelId)
  if (isExternalCliProvider(provider)) {
    return { branch: 'external-cli', model: getRawModelId(model), env: {}, close: () => {} }
  }
  const access = await application
    .get('ApiGatewayService')
    .openAgentSession(sessionId, () =>
      application.get('AgentSessionRuntimeService').readGatewayTurn(sessionId),
    )
  const headers = Object.entries(access.usageHeaders).map((header) => header.join(': '))
  return {
    branch: 'gateway',
    model: formatGatewayModelId(provider.id, getRawModelId(model)),
    env: {
      ANTHROPIC_BASE_URL: access.baseUrl,
      ANTHROPIC_API_KEY: access.apiKey,
      ANTHROPIC_CUSTOM_HEADERS: headers.join('\n'),
    },
    close: access.close,
  }
}

function getModel(uniqueModelId: string): { provider: Provider; model: Model } {
  const { providerId, modelId } = parseUniqueModelId(uniqueModelId)
  return {
    provider: providerService.getByProviderId(providerId),
    model: modelService.getByKey(providerId, modelId),
  }
}

import type { EndpointType, Model } from '@shared/data/model'
import type { CreateProviderDto, Provider } from '@shared/data/provider'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { modelService } from '@main/data/model/ModelService'
import { providerService } from '@main/data/provider/ProviderService'
import { testApp } from '../support/testApp'
import { type ModelServerOptions, startModelServer } from './index'

/** Real records of providers and models on a fresh profile, with addresses that lead to the model server. */
export async function testProviders(options?: ModelServerOptions) {
  const app = await testApp({ services: { DbService, CacheService } })
  const server = await startModelServer(options)
  let lastId = 0

  /** `host` is the address of the one endpoint as a user types it; "SERVER" stands for the server's own. */
  const createProvider = (
    presetProviderId: string | undefined,
    endpointType: EndpointType,
    host = 'SERVER',
    more: Partial<CreateProviderDto> = {},
  ): Provider =>
    providerService.create({
      // With a dot, as in the ids of providers that are named after their host.
      providerId: `example.com-${(lastId += 1)}`,
      presetProviderId,
      name: 'Mine',
      defaultChatEndpoint: endpointType,
      endpointConfigs: { [endpointType]: { baseUrl: host.replace('SERVER', server.url) } },
      apiKeys: [{ id: 'first', key: 'key-1', isEnabled: true }],
      ...more,
    })

  const createModel = (
    provider: Provider,
    modelId: string,
    more: { endpointTypes?: EndpointType[] } = {},
  ): Model => {
    const items = modelService.enrichCreateItems([{ providerId: provider.id, modelId, ...more }])
    return modelService.create(items)[0]!
  }

  const stop = async () => {
    await server.stop()
    await app.stop()
  }
  return { app, server, createProvider, createModel, stop, [Symbol.asyncDispose]: stop }
}

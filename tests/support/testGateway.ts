import { onTestFinished } from 'vitest'

import type { EndpointType } from '@shared/data/model'

import { AiService } from '@main/ai/AiService'
import { AiStreamManager } from '@main/ai/stream/AiStreamManager'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { modelService } from '@main/data/model/ModelService'
import { PreferenceService } from '@main/data/PreferenceService'
import { providerService } from '@main/data/provider/ProviderService'
import { ApiGatewayService } from '@main/gateway/ApiGatewayService'

import { type ModelServerOptions, startModelServer } from '../modelServer'
import { freePort } from './freePort'
import { testApp } from './testApp'

/** The five languages of services behind the gateway, each with a model that thinks and sees. */
export const SERVICES = {
  'openai-chat-completions': 'deepseek-reasoner',
  'openai-responses': 'gpt-5',
  'anthropic-messages': 'claude-sonnet-4-5',
  'google-generate-content': 'gemini-2.5-pro',
  'ollama-chat': 'qwen3',
} satisfies Partial<Record<EndpointType, string>>
export type Service = keyof typeof SERVICES

/** The gateway on a fresh profile, listening at a free port, with a model server behind it. */
export async function testGateway(options?: ModelServerOptions) {
  const app = await testApp({
    services: {
      DbService,
      CacheService,
      PreferenceService,
      AiService,
      AiStreamManager,
      ApiGatewayService,
    },
  })
  onTestFinished(() => app.stop())
  const server = await startModelServer(options)
  onTestFinished(() => server.stop())

  /** Answers the name by which clients know the model. */
  const addModel = (service: Service, modelId: string = SERVICES[service], key = 'key-behind'): string => {
    const providerId = `my-${service}`
    if (!providerService.list().some(({ id }) => id === providerId)) {
      providerService.create({
        providerId,
        name: 'Mine',
        defaultChatEndpoint: service,
        endpointConfigs: { [service]: { baseUrl: server.url } },
        apiKeys: [{ id: 'key-id', key, isEnabled: true }],
      })
      providerService.update(providerId, { isEnabled: true })
    }
    modelService.create(modelService.enrichCreateItems([{ providerId, modelId }]))
    modelService.update(providerId, modelId, {
      isEnabled: true,
      capabilities: ['function-call', 'reasoning', 'image-recognition'],
    })
    return `${providerId}:${modelId}`
  }
  const gateway = app.get('ApiGatewayService')
  await app.get('PreferenceService').set('feature.api_gateway.port', await freePort())
  /** Where clients of the person's server turn to. */
  const address = () => ({
    baseURL: `http://127.0.0.1:${gateway.getCurrentConfig().port}`,
    apiKey: app.get('PreferenceService').get('feature.api_gateway.api_key'),
  })
  return { app, server, addModel, gateway, address }
}

import { generateText } from 'ai'
import { expect, it, onTestFinished } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { testApp } from '@tests/support/testApp'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { modelService } from '@main/data/services/ModelService'
import { providerService } from '@main/data/services/ProviderService'
import { createLanguageModel } from './languageModel'
import { providerToAiSdkConfig } from './sdkConfig'

it('answers through a provider of the user', async () => {
  const app = await testApp({ services: { DbService, CacheService } })
  onTestFinished(() => app.stop())
  const server = await startModelServer()
  onTestFinished(() => server.stop())
  const provider = providerService.create({
    providerId: 'mine',
    name: 'Mine',
    defaultChatEndpoint: 'openai-chat-completions',
    endpointConfigs: { 'openai-chat-completions': { baseUrl: server.url } },
    apiKeys: [{ id: '1', key: 'key-1', isEnabled: true }],
  })
  const [model] = modelService.create(
    modelService.enrichCreateItems([{ providerId: 'mine', modelId: 'gpt-4o' }]),
  )
  server.next('Good morning')
  const { text } = await generateText({
    model: await createLanguageModel(await providerToAiSdkConfig(provider, model!)),
    prompt: 'Hi',
  })
  expect(text).toBe('Good morning')
})

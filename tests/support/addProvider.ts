import type { Page } from 'playwright-core'

import { askDataApi } from './askDataApi'

/** Connects the program of a page to a model server, as the provider "mine". */
export async function addProvider(page: Page, url: string, modelIds = ['gpt-4o']): Promise<void> {
  await askDataApi(page, 'POST', '/providers', {
    providerId: 'mine',
    name: 'Mine',
    defaultChatEndpoint: 'openai-chat-completions',
    endpointConfigs: { 'openai-chat-completions': { baseUrl: url } },
    apiKeys: [{ id: 'key', key: 'any', isEnabled: true }],
  })
  await askDataApi(page, 'PATCH', '/providers/mine', { isEnabled: true })
  await askDataApi(
    page,
    'POST',
    '/models',
    modelIds.map((modelId) => ({ providerId: 'mine', modelId })),
  )
}

import type { EndpointType } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { generateText } from 'ai'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'

import { testProviders } from '@tests/modelServer/testProviders'
import { createLanguageModel, providerToAiSdkConfig } from '@tests/support/languageModel'

import { buildHostEndpointPreviews, formatVertexApiHost } from './hostPreviews'

let world: Awaited<ReturnType<typeof testProviders>>
beforeAll(async () => {
  world = await testProviders({ anyAddress: true })
})
beforeEach(() => world.server.reset())
afterAll(() => world.stop())

const previewOf = (provider: Provider, primaryEndpoint: EndpointType, apiHost: string) =>
  buildHostEndpointPreviews({
    provider,
    primaryEndpoint,
    apiHost,
    anthropicApiHost: '',
    providerAnthropicHost: '',
  }).hostPreview

it.each<[string | undefined, EndpointType, string]>([
  [undefined, 'openai-chat-completions', 'SERVER'],
  [undefined, 'openai-chat-completions', 'SERVER/deep/v3/'],
  [undefined, 'openai-chat-completions', 'SERVER/v2#'],
  [undefined, 'openai-chat-completions', 'SERVER/typed/chat/completions#'],
  [undefined, 'openai-responses', 'SERVER'],
  [undefined, 'anthropic-messages', 'SERVER/'],
  [undefined, 'ollama-chat', 'SERVER/v1/'],
  ['ollama', 'ollama-chat', 'SERVER'],
  ['perplexity', 'openai-chat-completions', 'SERVER'],
  ['new-api', 'openai-chat-completions', 'SERVER'],
  ['new-api', 'anthropic-messages', 'SERVER/v1'],
])('of %s over %s at %s is where the request goes', async (preset, endpointType, typed) => {
  const { server, createProvider, createModel } = world
  const provider = createProvider(preset, endpointType, typed, {
    providerSettings: { extraHeaders: { 'X-Team': 'blue' } },
  })
  const config = await providerToAiSdkConfig(provider, createModel(provider, 'some-model'))
  await generateText({ model: await createLanguageModel(config), prompt: 'Hi' })
  const [request] = server.requests
  expect(server.url + request!.path).toBe(
    previewOf(provider, endpointType, typed.replace('SERVER', server.url)),
  )
  expect(request!.headers['x-team']).toBe('blue')
})

it('bears an endpoint that only a later version of the program knows', () => {
  const provider = { id: 'mine', settings: {} } as Provider
  expect(previewOf(provider, 'later-chat' as EndpointType, 'https://h')).toBe('https://h/v1')
})

it('follows the clouds', () => {
  const cloud = (presetProviderId: string, settings = {}) =>
    ({ id: 'mine', presetProviderId, settings }) as Provider
  const azure = (apiVersion: string) =>
    previewOf(cloud('azure-openai', { apiVersion }), 'openai-chat-completions', 'https://h')
  expect(azure('preview')).toBe('https://h/openai/v1/responses?apiVersion=v1')
  expect(azure('2024-10-21')).toBe('https://h/openai/v1/chat/completions?apiVersion=v1')
  expect(previewOf(cloud('gemini'), 'google-generate-content', 'https://h')).toBe('https://h/v1beta/models')
  const place = (location: string) => formatVertexApiHost({ apiHost: '', project: 'p', location })
  expect(place('global')).toBe('https://aiplatform.googleapis.com/v1/projects/p/locations/global')
  expect(place('us-central1')).toContain('https://us-central1-aiplatform.googleapis.com/v1/')
})

import { readUIMessageStream, type UIMessage } from 'ai'
import { onTestFinished } from 'vitest'

import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import type { EndpointType, UpdateModelDto } from '@shared/data/model'
import type { CreateProviderDto } from '@shared/data/provider'

import { AiService } from '@main/ai/AiService'
import type { ChatRequest } from '@main/ai/requests/AiRequest'
import type { ServiceClass } from '@main/core/lifecycle'
import { application } from '@main/core/application'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { modelService } from '@main/data/model/ModelService'
import { providerService } from '@main/data/provider/ProviderService'

import { type ModelServerOptions, startModelServer } from '../modelServer'
import { answerForServices } from '../modelServer/realAddresses'
import { testApp } from './testApp'

const SERVICES = { DbService, CacheService, PreferenceService, AiService }

/** The AI service on a fresh profile, with a model server to ask and a way to set up models on it. */
export async function testAi<More extends Record<string, ServiceClass> = {}>(
  options?: ModelServerOptions,
  more?: More,
) {
  const app = await testApp({ services: { ...SERVICES, ...more } as typeof SERVICES & More })
  onTestFinished(() => app.stop())
  const server = await startModelServer(options)
  onTestFinished(() => server.stop())
  onTestFinished(answerForServices(server.url))
  const ai: AiService = application.get('AiService')

  /** A provider that speaks one dialect, with one model; answers the model's unique id. */
  const addModel = (
    modelId: string,
    {
      endpoint = 'openai-chat-completions' as EndpointType,
      family = undefined as string | undefined,
      provider = {} as Partial<CreateProviderDto>,
      ...model
    }: UpdateModelDto & {
      endpoint?: EndpointType
      family?: string
      provider?: Partial<CreateProviderDto>
    } = {},
  ): string => {
    const providerId = provider.providerId ?? `my-${endpoint}`
    providerService.create({
      providerId,
      name: 'Mine',
      defaultChatEndpoint: endpoint,
      endpointConfigs: { [endpoint]: { baseUrl: server.url, adapterFamily: family } },
      apiKeys: [{ id: 'key-id', key: 'key-of-the-test', isEnabled: true }],
      ...provider,
    })
    providerService.update(providerId, { isEnabled: true })
    modelService.create(modelService.enrichCreateItems([{ providerId, modelId }]))
    modelService.update(providerId, modelId, model)
    return `${providerId}::${modelId}`
  }

  /** A service as the program knows it, with its own address, played by the model server; answers the model's unique id. */
  const addService = (
    presetId: string,
    modelId: string,
    provider: Partial<CreateProviderDto> = {},
  ): string => {
    const found = providerService.list({}).find(({ id }) => id === (provider.providerId ?? presetId))
    const endpoint = { defaultChatEndpoint: undefined, endpointConfigs: undefined }
    const record = { providerId: presetId, presetProviderId: presetId, ...endpoint, ...provider }
    if (!found) return addModel(modelId, { provider: record })
    modelService.create(modelService.enrichCreateItems([{ providerId: found.id, modelId }]))
    return `${found.id}::${modelId}`
  }

  /** The whole answer as a window would put it together. */
  const answer = async (uniqueModelId: string, request: Partial<ChatRequest> | string = {}) => {
    const given = typeof request === 'string' ? { messages: [userMessage(request)] } : request
    const stream = await ai.streamText({
      uniqueModelId,
      messages: [userMessage('Hello')],
      requestOptions: { signal: new AbortController().signal },
      ...given,
    })
    return readAnswer(stream, given.messages?.at(-1))
  }

  return { app, ai, server, addModel, addService, answer }
}

export const userMessage = (text: string): ChatMessage => ({
  id: crypto.randomUUID(),
  role: 'user',
  parts: [{ type: 'text', text }],
})

export async function readAnswer(
  stream: ReadableStream<ChatChunk>,
  last?: ChatMessage,
): Promise<ChatMessage> {
  let answer: UIMessage | undefined
  const message = last?.role === 'assistant' ? (structuredClone(last) as UIMessage) : undefined
  for await (answer of readUIMessageStream<UIMessage>({
    stream: stream as never,
    message,
    terminateOnError: true,
  }));
  return answer as ChatMessage
}

export const textOf = ({ parts }: ChatMessage): string =>
  parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('')

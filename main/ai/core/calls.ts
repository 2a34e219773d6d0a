import type { LanguageModelUsage } from 'ai'

import type { ChatChunk } from '@shared/ai/chat'

import { loggerService } from '../../services/core/logger'
import type { ChatRequest, TextRequest } from '../requests/AiRequest'
import { buildAgentParams } from '../requests/buildAgentParams'
import { resolveMediaCapabilities } from '../requests/mediaSupport'
import { getProviderAndModel } from '../requests/records'
import { Agent } from './Agent'

/** The calls behind AiService. They bring the model SDK along, which takes its time to load. */

const logger = loggerService.withContext('AiService')

export async function streamText(request: ChatRequest): Promise<ReadableStream<ChatChunk>> {
  const signal = request.requestOptions?.signal
  if (!signal) {
    throw new Error(
      'streamText requires requestOptions.signal — no AbortController was attached by the caller',
    )
  }
  logger.info('streamText started', { chatId: request.chatId })
  const records = getProviderAndModel(request)
  const { sdkConfig, ...params } = await buildAgentParams({ ...records, request, signal })
  const agent = new Agent({
    ...params,
    ...sdkConfig,
    messageId: request.messageId,
    mediaCapabilities: resolveMediaCapabilities(records.model),
  })
  return agent.stream(request.messages ?? [], signal)
}

export async function generateText(
  request: TextRequest,
): Promise<{ text: string; usage: LanguageModelUsage }> {
  const { assistantId, prompt, messages = [], requestOptions: { signal } = {} } = request
  logger.info('generateText started', { assistantId })
  const { sdkConfig, ...params } = await buildAgentParams({
    ...getProviderAndModel(request),
    request,
    signal,
  })
  const agent = new Agent({ ...params, ...sdkConfig, system: request.system ?? params.system })
  return agent.generate(prompt ? { prompt } : { messages }, signal)
}

import type { LanguageModelUsage } from 'ai'

import type { ChatChunk } from '@shared/ai/chat'
import {
  isEmbeddingModel,
  isFunctionCallingModel,
  isRerankModel,
  type Model,
  parseUniqueModelId,
} from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { type AiUsageMessageRef, type AiUsageSource, sourceSnapshotForAssistant } from '@shared/data/usage'
import { KnownError } from '@shared/errors/failureKinds'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { modelService } from '../../data/model/ModelService'
import { providerRegistryService } from '../../data/provider/ProviderRegistryService'
import { providerService } from '../../data/provider/ProviderService'
import { renderPersistedToolOutputs } from '../context/persistedOutputs'
import { mergeProviderModelsWithRegistry } from '../providers/mergeModels'
import { pauseWatcher } from '../providers/fetch/copilot'
import { refuseFailures } from '../providers/fetch/refusals'
import { listModels as listRemoteModels } from '../providers/modelList'
import type {
  AiRequest,
  ChatRequest,
  EmbeddingRequest,
  ModelListRequest,
  RerankRequest,
  TextRequest,
} from '../requests/AiRequest'
import {
  type AgentParameters,
  buildAgentParams,
  isStoredTurn,
  resolveTarget,
} from '../requests/buildAgentParams'
import { canEditPictures } from '../images/generateImageTool'
import type { RequestFeature } from '../requests/features'
import { resolveMediaCapabilities } from '../requests/mediaSupport'
import { collectFileAttachments, prepareChatMessages } from '../requests/messages/attachments'
import { findAssistant, getProviderAndModel, type RequestRecords } from '../requests/records'
import {
  createAiUsagePlugin,
  createCaptureContext,
  createProviderCallHandler,
} from '../requests/usageRecording'
import { registry } from '../tools/ToolRegistry'
import { Agent } from './Agent'
import { hideKeys } from './hideKeys'
import type { AiPlugin } from './plugins'
import { createRetryNotice } from './retryNotice'
import { explainRefusal, refusedKeyPlugin } from './refusedKey'
import { createExecutor } from './RuntimeExecutor'

/** The calls behind AiService. They bring the model SDK along, which takes its time to load. */

const logger = loggerService.withContext('AiService')

// The SDK would write its warnings to the console.
globalThis.AI_SDK_LOG_WARNINGS = ({ provider, model, warnings }) =>
  logger.debug('The model SDK warns', { provider, model, warnings })

export async function streamText(
  request: ChatRequest,
  extraFeatures?: readonly RequestFeature[],
): Promise<ReadableStream<ChatChunk>> {
  const { chatId, messageId, usageContext, runtimeTimingSink: sink, messages = [] } = request
  const signal = request.requestOptions?.signal
  if (!signal) {
    throw new Error(
      'streamText requires requestOptions.signal — no AbortController was attached by the caller',
    )
  }
  logger.info('streamText started', { chatId })
  const messageRef: AiUsageMessageRef | null = usageContext
    ? { kind: 'agent-session', id: usageContext.assistantMessageId }
    : messageId
      ? { kind: 'chat', id: messageId }
      : null
  const call = await prepare(request, signal, { extraFeatures, source: usageContext?.source, messageRef })
  const { model, assistant, nativeFileSupport, documentUpload, hookParts, agentParams } = call
  const isStored = isStoredTurn(request)
  const prepared = await prepareChatMessages(isStored ? renderPersistedToolOutputs(messages) : messages, {
    nativeSupport: nativeFileSupport,
    documentUpload,
    attachments: collectFileAttachments([...(request.retainedContext?.messages ?? []), ...messages]),
    mayReadLocalFiles: isStored,
    canReadFiles: isFunctionCallingModel(model) && registry.has('read_file'),
    canEditPictures:
      isFunctionCallingModel(model) && assistant?.settings.enableGenerateImage === true && canEditPictures(),
    signal,
  })
  const timing = sink && {
    onToolExecutionStart: sink.onToolExecutionStart,
    onToolExecutionEnd: sink.onToolExecutionEnd,
  }
  const { maxRetries } = agentParams.options
  const { providerSettings } = agentParams
  const notice = chatId ? createRetryNotice({ chatId, maxRetries, providerSettings }) : undefined
  const agent = new Agent({
    ...agentParams,
    plugins: [...agentParams.plugins, ...(notice ? [notice.plugin] : [])],
    messageId,
    hookParts: [...(notice ? [{ onAbort: notice.forget }] : []), ...(timing ? [timing] : []), ...hookParts],
    mediaCapabilities: resolveMediaCapabilities(model),
  })
  return agent.stream(prepared, signal)
}

export async function generateText(
  request: TextRequest,
  extraFeatures?: readonly RequestFeature[],
): Promise<{ text: string; usage: LanguageModelUsage }> {
  const { prompt, messages = [], system, usageSource: source, ...call } = request
  const signal = call.requestOptions?.signal
  logger.info('generateText started', { assistantId: call.assistantId })
  const { agentParams } = await prepare(call, signal, { extraFeatures, source })
  const agent = new Agent({ ...agentParams, system: system ?? agentParams.system })
  return agent.generate(prompt ? { prompt } : { messages }, signal)
}

/** Everything but the messages, with the plugin that records the usage in its place at the end. */
async function prepare(
  request: AiRequest,
  signal: AbortSignal | undefined,
  {
    extraFeatures,
    source,
    messageRef = null,
  }: {
    extraFeatures?: readonly RequestFeature[]
    source?: AiUsageSource
    messageRef?: AiUsageMessageRef | null
  } = {},
) {
  const records = getProviderAndModel(request)
  // The repair of a tool call is recorded too, but the plugin needs parameters that are still to be built.
  let usagePlugins: AiPlugin[] = []
  const built = await buildAgentParams({
    ...records,
    request,
    signal,
    extraFeatures,
    getRepairUsagePlugins: () => usagePlugins,
  })
  const usageContext = captureUsage(records, built, source, messageRef)
  usagePlugins = [createAiUsagePlugin(usageContext)]

  const { sdkConfig, endpointType, plugins, tools, system, options, hookParts } = built
  const { nativeFileSupport, documentUpload } = built
  const { providerId, providerSettings, modelId } = sdkConfig
  const sender = {
    provider: records.provider,
    credentialReceipt: built.credentialReceipt,
    apiKey: providerSettings.apiKey,
  }
  const { maxRetries } = request.requestOptions ?? {}
  return {
    model: records.model,
    assistant: records.assistant,
    sender,
    usageContext,
    sdkConfig,
    hookParts,
    nativeFileSupport,
    documentUpload,
    agentParams: {
      providerId,
      providerSettings,
      modelId,
      serviceId: records.provider.id,
      endpointType,
      plugins: [...plugins, refusedKeyPlugin(sender), ...usagePlugins],
      tools,
      system,
      options: maxRetries === undefined ? options : { ...options, maxRetries },
      hookParts,
    },
  }
}

const captureUsage = (
  { provider, model, assistant }: RequestRecords,
  { sdkConfig, credentialReceipt }: Pick<AgentParameters, 'sdkConfig' | 'credentialReceipt'>,
  source?: AiUsageSource,
  messageRef: AiUsageMessageRef | null = null,
) =>
  createCaptureContext({
    provider,
    model,
    sdkModelId: sdkConfig.modelId,
    credentialReceipt,
    source: source ?? sourceSnapshotForAssistant(assistant),
    messageRef,
  })

export async function embedMany(request: EmbeddingRequest) {
  const { assistantId, values, requestOptions: { signal } = {} } = request
  logger.info('embedMany started', { assistantId, count: values.length })
  const records = getProviderAndModel(request)
  const target = await resolveTarget({ ...records, request })
  const { providerId, providerSettings, modelId: model } = target.sdkConfig
  const onProviderCall = createProviderCallHandler(captureUsage(records, target))
  const executor = await createExecutor(providerId, {
    ...providerSettings,
    fetch: refuseFailures(providerSettings.fetch),
  })
  try {
    const { embeddings, usage } = await executor.embedMany({
      model,
      values,
      onProviderCall,
      abortSignal: signal,
    })
    return { embeddings, usage }
  } catch (error) {
    throw hideKeys(
      explainRefusal(error, { ...records, ...target, apiKey: providerSettings.apiKey }),
      providerSettings,
    )
  }
}

export async function rerank(request: RerankRequest) {
  const { assistantId, query, documents, topN, requestOptions: { signal } = {} } = request
  logger.info('rerank started', { assistantId, count: documents.length })
  const { sdkConfig, sender, usageContext, agentParams } = await prepare(request, signal)
  const { providerId, providerSettings, modelId: model } = sdkConfig
  const { headers = {}, maxRetries } = agentParams.options
  const known = Object.entries(headers).filter((entry): entry is [string, string] => entry[1] !== undefined)
  const executor = await createExecutor(providerId, {
    ...providerSettings,
    fetch: refuseFailures(providerSettings.fetch),
  })
  try {
    const { ranking } = await executor.rerank({
      model,
      query,
      documents,
      topN,
      maxRetries,
      ...(known.length > 0 && { headers: Object.fromEntries(known) }),
      onProviderCall: createProviderCallHandler(usageContext),
      abortSignal: signal,
    })
    return { ranking: ranking.map(({ originalIndex, score }) => ({ originalIndex, score })) }
  } catch (error) {
    throw hideKeys(explainRefusal(error, sender), providerSettings)
  }
}

export async function listModels({
  providerId: given,
  assistantId,
  throwOnError,
}: ModelListRequest): Promise<Model[]> {
  const providerId = given ?? findAssistant(assistantId)?.modelId?.split('::')[0]
  if (!providerId) {
    throw new Error('Cannot resolve providerId: not in request and assistant has no model')
  }
  const provider = providerService.getByProviderId(providerId)
  const known = listOffered(provider)
  if (provider.modelListSource === 'registry') return known
  return mergeProviderModelsWithRegistry(await listRemoteModels(provider, undefined, { throwOnError }), known)
}

const CHECK_TIMEOUT_MS = 15_000

/**
 * Asks a model the least that it can answer; resolves to how long that took. One that the registry offers for the service
 * may be asked before it is added.
 */
export async function checkModel({
  timeout = CHECK_TIMEOUT_MS,
  ...given
}: AiRequest & { timeout?: number }): Promise<{ latency: number }> {
  const request = { ...given, records: given.records ?? findProbed(given.uniqueModelId) }
  const { model } = getProviderAndModel(request)
  const ending = new AbortController()
  const { promise: tooLate, reject } = Promise.withResolvers<never>()
  const end = () => {
    const error = new KnownError('too_slow', 'Check model timeout')
    ending.abort(error)
    reject(error)
  }
  let start = performance.now()
  let timer = setTimeout(end, timeout)
  // The pauses between requests say nothing of the model.
  const startAnew = (isWaiting: boolean) => {
    clearTimeout(timer)
    start = performance.now()
    if (!isWaiting) timer = setTimeout(end, timeout)
  }
  try {
    // Somebody waits to hear whether the model answers.
    const requestOptions = { ...request.requestOptions, signal: ending.signal, maxRetries: 0 }
    const probe = { ...request, requestOptions }
    await Promise.race([pauseWatcher.run(startAnew, () => probeModel(model, probe)), tooLate])
    return { latency: performance.now() - start }
  } finally {
    clearTimeout(timer)
  }
}

/** A service is tried out before it is turned on. */
function findProbed(uniqueModelId: string | undefined): AiRequest['records'] {
  if (!uniqueModelId) return undefined
  const { providerId, modelId } = parseUniqueModelId(uniqueModelId)
  const provider = providerService.getByProviderId(providerId)
  const isStored = modelService.existsByIdTx(application.get('DbService').getDb(), uniqueModelId)
  const model = isStored
    ? modelService.getByKey(providerId, modelId)
    : listOffered(provider).find(({ id }) => id === uniqueModelId)
  return model && { provider, model }
}

const listOffered = ({ id, presetProviderId }: Provider): Model[] =>
  providerRegistryService.listProviderRegistryModels({
    providerId: id,
    presetProviderId: presetProviderId ?? null,
  })

async function probeModel(model: Model, request: AiRequest): Promise<void> {
  if (isRerankModel(model)) {
    const { ranking } = await rerank({ ...request, query: 'test', documents: ['test'], topN: 1 })
    if (ranking.length === 0) throw new Error('Rerank health check returned empty ranking')
  } else if (isEmbeddingModel(model)) await embedMany({ ...request, values: ['test'] })
  else await generateText({ ...request, system: 'test', prompt: 'hi' })
}

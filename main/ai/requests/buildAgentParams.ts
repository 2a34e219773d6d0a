import type { FetchFunction } from '@ai-sdk/provider-utils'
import { withoutAbsent } from '@shared/utils/withoutAbsent'
import type { ToolSet } from 'ai'

import {
  choosesToolsWhileThinking,
  ENDPOINT_TYPE,
  traitsOf,
  type EndpointType,
  isAnthropicModel,
  isReasoningModel,
  type Model,
  type ThinkingOption,
  USED_ENDPOINT_TYPES,
} from '@shared/data/model'
import { type CredentialReceipt, finalizeWebToolRoutes, type ServerToolKind } from '@shared/data/provider'

import { providerRegistryService } from '../../data/provider/ProviderRegistryService'
import { contextBuildFeature, inLoopCompactionFeature } from '../context/contextFeatures'
import { collectPersistedOutputPaths } from '../context/persistedOutputs'
import { resolveRequestContextSettings } from '../context/settings'
import type { CallOptions } from '../core/Agent'
import type { HookSet } from '../core/hooks'
import { type AiPlugin, definePlugin } from '../core/plugins'
import { buildTelemetry, traceRequests } from '../observability/traceModelCalls'
import { resolveEffectiveEndpoint } from '../providers/endpoints'
import { services } from '../providers/extensions/services'
import type { ResolvedEndpoint, SdkConfig } from '../providers/providerSettings'
import {
  type QuorDocumentUpload,
  resolveQuorDocumentUpload,
  supportsNativePdf,
} from '../providers/request/documents'
import { resolveEffectiveThinkingBudget, resolveRequestedMaxOutputTokens } from '../providers/request/limits'
import { resolveSdkConfig } from '../providers/sdkConfig'
import type { RequestContext } from '../tools/requestContext'
import type { AiRequest, CallOverrides, ChatRequest } from './AiRequest'
import { applyCallOverrides } from './callOverrides'
import { type RequestCapabilities, resolveCapabilities } from './capabilities'
import {
  type CustomParameters,
  getCustomParameters,
  mergeCustomProviderParameters,
  splitCustomParameters,
} from './customParameters'
import { createCustomParamsFetch } from './customParamsFetch'
import { collectFromFeatures, type RequestFeature, steerYieldFeature, toolCallLimitFeature } from './features'
import { resolveKnowledgeBaseScope } from './knowledgeScope'
import { type NativeFileSupport, resolveNativeFileSupport } from './mediaSupport'
import { collectFileAttachments } from './messages/attachments'
import { gatewayUsageNormalizeMiddleware } from './middlewares/corrections'
import { createJsonAnswerMiddleware, createToolChoiceMiddleware } from './middlewares/callerWishes'
import { chooseMiddlewares } from './modelMiddlewares'
import { applyFastModeToProviderOptions, buildCapabilityProviderOptions } from './providerOptions'
import { type ReasoningInvocation, resolveReasoningInvocation } from './reasoning'
import type { RequestRecords } from './records'
import { addAnthropicHeaders, filterStandardParams, getTemperature, getTopP } from './samplingParams'
import { assembleSystemPrompt } from './systemPrompt'
import { createAiRepair } from './toolCallRepair'
import { resolveRequestWebToolRoutes, resolveTools } from './tools'
import { resolveRequestToolSignals } from './toolSignals'
import { getWebSearchParams, providerToolPlugin } from './webSearch'

/** All that a call needs beside its messages. */
export interface AgentParameters {
  sdkConfig: SdkConfig
  endpointType?: EndpointType
  credentialReceipt: CredentialReceipt
  tools?: ToolSet
  plugins: AiPlugin[]
  system?: string
  options: CallOptions
  hookParts: HookSet[]
  nativeFileSupport: NativeFileSupport
  documentUpload?: QuorDocumentUpload
}

/** Whom a request asks, and how it gets there: all that a call without instructions and tools needs. */
export async function resolveTarget({ request, provider, model, assistant }: TargetInput) {
  const endpoint = resolveEffectiveEndpoint(provider, model)
  const { sdkConfig: config, credentialReceipt } = await resolveSdkConfig(
    provider,
    model,
    endpoint,
    request.apiKey,
  )
  const { standardParams, providerParams } = splitCustomParameters(
    getCustomParameters(assistant),
    endpoint.endpointType,
  )
  return {
    endpoint,
    /** As the provider alone has it. */
    config,
    sdkConfig: withCustomFetch(traceRequests(config), providerParams, endpoint.endpointType),
    credentialReceipt,
    standardParams,
    providerParams,
  }
}

interface TargetInput extends RequestRecords {
  request: AiRequest
}

interface BuildInput extends TargetInput {
  /** A turn of a chat brings its messages, which may hold files for the tools to read. */
  request: AiRequest & Partial<ChatRequest>
  signal?: AbortSignal
  extraFeatures?: readonly RequestFeature[]
  /** Known only once the parameters are: the repair of a tool call is recorded as the call itself. */
  getRepairUsagePlugins?: () => readonly AiPlugin[]
}

/**
 * Turns a request, its model and its assistant into the parameters of a call. Chats, single texts and rerankings come
 * here alike, so messages, assistant and tools may all be missing.
 */
export async function buildAgentParams(input: BuildInput): Promise<AgentParameters> {
  const { request, provider, model, assistant, extraFeatures = [], getRepairUsagePlugins } = input
  const target = await resolveTarget(input)
  const { endpoint, config, sdkConfig, credentialReceipt, providerParams, standardParams: ownParams } = target
  const { endpointType } = endpoint

  const isClaudeApi = endpointType === ENDPOINT_TYPE.ANTHROPIC_MESSAGES
  const isBedrockClaude = config.providerId === 'bedrock' && isAnthropicModel(model)

  const maxOutputTokens = resolveRequestedMaxOutputTokens(
    request.callOverrides?.maxOutputTokens,
    ownParams.maxOutputTokens,
    assistant,
    model,
    isBedrockClaude ? ENDPOINT_TYPE.ANTHROPIC_MESSAGES : endpointType,
  )
  const effort: ThinkingOption = request.reasoningEffort ?? assistant?.settings.reasoning_effort ?? 'default'
  const reasoning = resolveReasoningInvocation({
    model,
    profile: providerRegistryService.resolveReasoningProfile(
      provider,
      model,
      reasoningEndpointOf(config, endpoint),
    ).wire,
    selection: effort,
    maxTokens: maxOutputTokens,
    assistantSummary: provider.settings.summaryText,
  })

  const requestContext = createRequestContext(input)
  const { fileAttachments, knowledgeBaseIds = [], persistedOutputPaths } = requestContext
  const { contextSettings, compressionModel } = resolveRequestContextSettings(
    model,
    assistant?.settings.contextSettings,
  )
  const putsOutputsAside = contextSettings.enabled && isStoredTurn(request)
  const signals = await resolveRequestToolSignals({ ...request, knowledgeBaseIds }, model)
  const routes = await resolveRequestWebToolRoutes(model, provider, assistant, {
    endpointType,
    hasFunctionToolSignals:
      signals.mcpToolIds.size > 0 ||
      signals.hasAnyKnowledgeBase ||
      fileAttachments.length > 0 ||
      persistedOutputPaths.size > 0 ||
      request.callOverrides?.tools !== undefined,
    reasoningEffort: effort,
  })
  const { tools, deferredEntries, hasCitableTools, registry } = await resolveTools({
    request,
    assistant,
    model,
    hasFileAttachments: fileAttachments.length > 0,
    knowledgeBaseIds,
    webToolRoutes: routes,
    signals,
    persistedOutputs: persistedOutputPaths.size > 0 ? 'present' : putsOutputsAside ? 'possible' : 'none',
  })
  const webToolRoutes = finalizeWebToolRoutes(routes, model, provider, tools !== undefined)
  const searchesItself = webToolRoutes.webSearch === 'server'

  const capabilities: RequestCapabilities = {
    ...resolveCapabilities(model, provider, assistant, {
      webToolRoutes,
      runtimeProviderId: config.providerId,
      serving: { ...config.providerSettings },
    }),
    enableWebSearch: searchesItself && Object.keys(getWebSearchParams(model, provider)).length > 0,
  }
  const builtOptions = buildCapabilityProviderOptions(model, provider, capabilities, {
    runtimeProviderId: config.providerId,
    providerOptionsKey: config.providerOptionsKey,
    endpointType,
    baseURL: config.providerSettings.baseURL,
    reasoning,
  })
  const { standardParams, providerOptions } = applyCallOverrides(
    {
      standardParams: filterStandardParams(
        withoutAbsent({
          temperature: getTemperature(assistant, model, reasoning),
          topP: getTopP(assistant, model, reasoning),
          ...ownParams,
          // The user has set the limit under its other name; services refuse both at once.
          maxOutputTokens: 'max_completion_tokens' in providerParams ? undefined : maxOutputTokens,
        }),
        model,
      ),
      providerOptions: mergeCustomProviderParameters(
        applyFastModeToProviderOptions(provider, model, builtOptions, request.fastMode),
        providerParams,
        provider.id,
        config.providerId,
      ),
    },
    request.callOverrides,
    model,
  )

  const { maxOutputTokens: limit } = standardParams
  // Programs ask for a single one to learn whether there is such a model.
  if (limit) standardParams.maxOutputTokens = Math.max(limit, traitsOf(endpointType).leastOutputTokens ?? 0)

  const scope = {
    request,
    provider,
    model,
    assistant,
    requestContext,
    registry,
    contextSettings,
    compressionModel,
  }
  const { modelAdapters, hookParts, stopConditions } = collectFromFeatures(scope, [
    toolCallLimitFeature,
    steerYieldFeature,
    contextBuildFeature,
    inLoopCompactionFeature,
    ...extraFeatures,
  ])
  const middlewares = chooseMiddlewares({
    provider,
    model,
    assistant,
    endpointType,
    baseURL: config.providerSettings.baseURL,
    capabilities,
    reasoning,
  })
  const serverTools: ServerToolKind[] = [
    ...(searchesItself ? (['web-search'] as const) : []),
    ...(webToolRoutes.webFetch === 'server' ? (['url-context'] as const) : []),
  ]
  const headers = addAnthropicHeaders(model, provider, searchesItself)
  const thinkingBudget =
    isClaudeApi || isBedrockClaude
      ? resolveEffectiveThinkingBudget(
          providerOptions,
          config.providerOptionsKey,
          isBedrockClaude ? reasoning.budgetTokens : undefined,
        )
      : undefined

  return {
    sdkConfig,
    endpointType,
    credentialReceipt,
    ...(tools && { tools }),
    plugins: [
      ...serverTools.map((kind) => providerToolPlugin(kind, capabilities.webSearchPluginConfig)),
      definePlugin({
        name: 'model-middlewares',
        configureContext: (context) => void context.middlewares.push(...middlewares),
      }),
      ...(config.providerId === 'gateway' ? [gatewayUsagePlugin] : []),
      callerWishesPlugin(request.callOverrides, config, model, reasoning),
      ...modelAdapters,
    ],
    system: assembleSystemPrompt({ assistant, model, tools, deferredEntries, hasCitableTools }),
    options: {
      ...standardParams,
      ...withoutThinkingBudget(standardParams.maxOutputTokens, thinkingBudget),
      providerOptions,
      ...(isClaudeApi && headers.length > 0 && { headers: { 'anthropic-beta': headers.join(',') } }),
      stopWhen: stopConditions,
      context: requestContext,
      repairToolCall: createAiRepair({ ...sdkConfig, getUsagePlugins: getRepairUsagePlugins }),
      telemetry: buildTelemetry(),
    },
    hookParts,
    nativeFileSupport: resolveNativeFileSupport(
      model,
      supportsNativePdf(provider, model, config.providerId, endpointType),
      endpointType,
    ),
    documentUpload: resolveQuorDocumentUpload(provider, endpointType, config),
  }
}

/** Over which API the model hears how hard to think, where that isn't the one that is called. */
function reasoningEndpointOf(
  { providerId }: SdkConfig,
  endpoint: ResolvedEndpoint,
): EndpointType | undefined {
  const { endpointType, providerOptionsKey } = endpoint
  if (providerId === 'google-vertex-maas') return ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS
  if (providerId !== 'gateway' || !providerOptionsKey) return endpointType
  // The AI gateway hands the options of each maker on.
  const isMakers = (type: EndpointType) => traitsOf(type).gatewayOptionsKey === providerOptionsKey
  return USED_ENDPOINT_TYPES.find(isMakers) ?? endpointType
}

/** Next to the model: whoever counts the tokens wants them in the usual form. */
const gatewayUsagePlugin = definePlugin({
  name: 'gateway-usage',
  enforce: 'post',
  configureContext: (context) => void context.middlewares.push(gatewayUsageNormalizeMiddleware),
})

/** How the caller wants to be answered. */
const callerWishesPlugin = (
  { toolChoice, jsonAnswer }: CallOverrides = {},
  { providerId }: SdkConfig,
  model: Model,
  { kind }: ReasoningInvocation,
) =>
  definePlugin({
    name: 'caller-wishes',
    configureContext({ middlewares }) {
      const isForced = toolChoice?.type === 'required' || toolChoice?.type === 'tool'
      const isFree = isReasoningModel(model) && kind !== 'off' && choosesToolsWhileThinking(model)
      if (toolChoice && !(isForced && isFree)) middlewares.push(createToolChoiceMiddleware(toolChoice))
      const takesSchema = !KNOWS_NO_SCHEMAS.has(providerId)
      if (jsonAnswer) middlewares.push(createJsonAnswerMiddleware(jsonAnswer, { takesSchema }))
    },
  })

const KNOWS_NO_SCHEMAS: ReadonlySet<string> = new Set(services.map(({ config }) => config.name))

function createRequestContext({ request, assistant, signal }: BuildInput): RequestContext {
  const messages = [...(request.retainedContext?.messages ?? []), ...(request.messages ?? [])]
  return {
    topicId: request.chatId,
    requestId: request.messageId ?? crypto.randomUUID(),
    abortSignal: signal,
    fileAttachments: collectFileAttachments(messages),
    knowledgeBaseIds: resolveKnowledgeBaseScope(assistant?.knowledgeBaseIds, request.knowledgeBaseIds),
    persistedOutputPaths: isStoredTurn(request) ? collectPersistedOutputPaths(messages) : new Set(),
  }
}

/** Only turns of a conversation fill a message; what others hand in may come from outside. */
export const isStoredTurn = ({ messageId, contextOwner }: Partial<ChatRequest>): boolean =>
  messageId !== undefined && contextOwner !== 'caller'

/** The SDK adds the budget for thinking to the limit of a Claude answer, which is meant to hold for both. */
const withoutThinkingBudget = (maxOutputTokens?: number, budget?: number): { maxOutputTokens?: number } =>
  maxOutputTokens && budget ? { maxOutputTokens: Math.max(1, maxOutputTokens - budget) } : {}

/** Where the SDK hands on what it doesn't know, or Google would refuse the request over it. */
const TAKES_ANY_PARAMETER = /^(?:.*openai-compatible|openrouter|ollama|google.*|bedrock)$/

/** Everywhere else the SDK drops parameters that it doesn't know, so they join the request on its way out. */
function withCustomFetch(
  config: SdkConfig,
  providerParams: CustomParameters,
  endpointType: EndpointType | undefined,
): SdkConfig {
  const isGoogleApi = endpointType === ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT
  if (isGoogleApi || TAKES_ANY_PARAMETER.test(config.providerId)) return config
  // In the services' own spelling; other names are options of the SDK.
  const params = Object.entries(providerParams).filter(
    ([name, value]) =>
      value !== undefined && name === name.toLowerCase() && name !== config.providerOptionsKey,
  )
  const innerFetch: FetchFunction = config.providerSettings.fetch ?? fetch
  const customFetch = createCustomParamsFetch(innerFetch, Object.fromEntries(params))
  return { ...config, providerSettings: { ...config.providerSettings, fetch: customFetch } }
}

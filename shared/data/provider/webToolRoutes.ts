import type { EndpointType } from '../model/endpointType'
import type { Model } from '../model/model'
import {
  getRawModelId,
  isFunctionCallingModel,
  isGeminiModel,
  isNonChatModel,
  isWebSearchEffortUnsupported,
  supportsServerToolFunctionMixing,
} from '../model/predicates'
import type { ThinkingOption } from '../model/reasoning'
import {
  isAzureOpenAIProvider,
  isOpenAIChatProvider,
  isOpenAIProvider,
  servesGeminiNativeWebTools,
} from './predicates'
import type { Provider, ServerToolKind } from './provider'
import {
  getServerTool,
  isServerToolModelEligible,
  resolveServerToolEndpoint,
  SERVER_TOOL,
  serverToolServesEndpoint,
  serverToolServesModelVendor,
} from './serverTools'

/**
 * Where web search and page reading run for a request: in the application ("client"), at the provider ("server"), or
 * nowhere, with the reason.
 */
type WebToolSide = 'client' | 'server' | 'none'
type WebFetchReason = 'gemini-function-tool-conflict' | 'model-unsupported' | 'no-backend'
type WebSearchReason = WebFetchReason | 'openai-minimal-reasoning'

export interface WebToolRoutes {
  webSearch: WebToolSide
  webFetch: WebToolSide
  /** Reasons for the routes that are "none". */
  reasons?: { webSearch?: WebSearchReason; webFetch?: WebFetchReason }
}

export const NO_WEB_TOOL_ROUTES: WebToolRoutes = Object.freeze({ webSearch: 'none', webFetch: 'none' })

export interface WebToolRouteOptions {
  webSearchEnabled: boolean
  clientSearchAvailable: boolean
  clientFetchAvailable: boolean
  clientToolsPreferred: boolean
  endpointType?: EndpointType
  /** Whether the request contains function tools. */
  hasFunctionToolSignals: boolean
  reasoningEffort?: ThinkingOption
}

const isBuiltinToolAvailable =
  (kind: ServerToolKind) =>
  (model: Model, provider: Provider, endpointType?: EndpointType): boolean => {
    const tool = getServerTool(provider, kind)
    if (!tool || !serverToolServesModelVendor(tool, model)) return false
    if (!serverToolServesEndpoint(tool, resolveServerToolEndpoint(model, provider, endpointType)))
      return false
    return tool.modelScope === 'all-chat' ? !isNonChatModel(model) : isServerToolModelEligible(model, kind)
  }

export const isBuiltinWebSearchAvailable = isBuiltinToolAvailable(SERVER_TOOL.WEB_SEARCH)
export const isBuiltinWebFetchAvailable = isBuiltinToolAvailable(SERVER_TOOL.URL_CONTEXT)

export function resolveWebToolRoutes(
  model: Model,
  provider: Provider | undefined,
  options: WebToolRouteOptions,
): WebToolRoutes {
  const { webSearchEnabled, clientSearchAvailable, clientFetchAvailable, endpointType } = options
  const canCallFunctions = isFunctionCallingModel(model)
  const client = {
    webSearch: webSearchEnabled && canCallFunctions && clientSearchAvailable,
    webFetch: webSearchEnabled && canCallFunctions && clientFetchAvailable,
  }
  const eligible = {
    webSearch: webSearchEnabled && !!provider && isBuiltinWebSearchAvailable(model, provider, endpointType),
    webFetch: webSearchEnabled && !!provider && isBuiltinWebFetchAvailable(model, provider, endpointType),
  }
  const hasGeminiConflict =
    options.hasFunctionToolSignals &&
    canCallFunctions &&
    !!provider &&
    servesGeminiNativeWebTools(provider) &&
    isGeminiModel(model) &&
    !supportsServerToolFunctionMixing(getRawModelId(model))
  const hasEffortConflict =
    !!options.reasoningEffort &&
    !!provider &&
    (isOpenAIProvider(provider) || isOpenAIChatProvider(provider) || isAzureOpenAIProvider(provider)) &&
    isWebSearchEffortUnsupported(getRawModelId(model), options.reasoningEffort)
  const server = {
    webSearch: eligible.webSearch && !hasGeminiConflict && !hasEffortConflict,
    webFetch: eligible.webFetch && !hasGeminiConflict,
  }

  // Both tools run on the same side, because each side has its own form of citations.
  const sides = [
    { side: 'server', tools: server },
    { side: 'client', tools: client },
  ] as const
  const ranked = options.clientToolsPreferred ? sides.toReversed() : sides
  // Search decides first: the application can nearly always read pages, since that needs no search service, and would
  // win by it.
  const chosen = ranked.find(({ tools }) => tools.webSearch) ?? ranked.find(({ tools }) => tools.webFetch)
  const webSearch = chosen?.tools.webSearch ? chosen.side : 'none'
  const webFetch = chosen?.tools.webFetch ? chosen.side : 'none'
  if (webSearch !== 'none' && webFetch !== 'none') return { webSearch, webFetch }

  const reasonFor = (tool: 'webSearch' | 'webFetch', isClientReady: boolean): WebFetchReason => {
    if (eligible[tool] && hasGeminiConflict) return 'gemini-function-tool-conflict'
    return isClientReady && !canCallFunctions ? 'model-unsupported' : 'no-backend'
  }
  const searchReason =
    eligible.webSearch && !hasGeminiConflict && hasEffortConflict
      ? 'openai-minimal-reasoning'
      : reasonFor('webSearch', clientSearchAvailable)
  return {
    webSearch,
    webFetch,
    reasons: {
      ...(webSearch === 'none' && { webSearch: searchReason }),
      ...(webFetch === 'none' && { webFetch: reasonFor('webFetch', clientFetchAvailable) }),
    },
  }
}

/**
 * Corrects the routes once the request's tools are known: a Gemini model with function tools loses the provider's
 * tools.
 */
export function finalizeWebToolRoutes(
  routes: WebToolRoutes,
  model: Model,
  provider: Provider | undefined,
  hasFunctionTools: boolean,
): WebToolRoutes {
  if (!hasFunctionTools || !isGeminiModel(model) || supportsServerToolFunctionMixing(getRawModelId(model))) {
    return routes
  }
  const final: WebToolRoutes = { ...routes, reasons: { ...routes.reasons } }
  if (routes.webFetch === 'server') {
    final.webFetch = 'none'
    final.reasons!.webFetch = 'gemini-function-tool-conflict'
  }
  if (routes.webSearch === 'server' && provider && servesGeminiNativeWebTools(provider)) {
    final.webSearch = 'none'
    final.reasons!.webSearch = 'gemini-function-tool-conflict'
  }
  return final
}

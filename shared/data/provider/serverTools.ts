import type { EndpointType } from '../model/endpointType'
import type { Model } from '../model/model'
import { inferReasoningOwnedBy } from '../model/modelOwner'
import { getFamilyName, getLowerBaseModelName } from '../model/normalizeModelId'
import { getRawModelId } from '../model/predicates'
import { getPrimaryEndpoint } from './predicates'
import type { Provider, ServerTool, ServerToolKind } from './provider'

/** Web search and page reading that run at the provider. */
export const SERVER_TOOL = { WEB_SEARCH: 'web-search', URL_CONTEXT: 'url-context' } as const

export const getServerTool = (
  provider: Pick<Provider, 'serverTools'>,
  kind: ServerToolKind,
): ServerTool | undefined => provider.serverTools.find((tool) => tool.kind === kind)

type Named = Pick<Model, 'id' | 'apiModelId'>

export const serverToolServesModelVendor = (tool: ServerTool, model: Named): boolean =>
  !tool.vendors || tool.vendors.includes(inferReasoningOwnedBy(getRawModelId(model)) ?? '')

export const resolveServerToolEndpoint = (
  model: Pick<Model, 'endpointTypes'>,
  provider: Pick<Provider, 'defaultChatEndpoint' | 'endpointConfigs'>,
  endpointType?: EndpointType,
): EndpointType => endpointType ?? model.endpointTypes?.[0] ?? getPrimaryEndpoint(provider)

export const serverToolServesEndpoint = (tool: ServerTool, endpoint: EndpointType): boolean =>
  !tool.endpoints || tool.endpoints.includes(endpoint)

/** Models that support a tool, by maker. The patterns follow the published lists, and match later versions too. */
const CLAUDE = /^claude-(?:3[.-][57]|[a-z]+-[4-9])/
const ELIGIBLE: Record<ServerToolKind, readonly RegExp[]> = {
  'web-search': [
    /^(?:gpt-4o|gpt-4\.1(?!-nano)|gpt-[5-9]|o3(?!-mini)|o4-mini)(?!.*(?:audio|realtime|transcribe|tts|image))/,
    CLAUDE,
    /^gemini-(?:[2-9]|[a-z]+-latest)(?!.*(?:image|tts|live|audio|embedding))/,
    /^grok-[4-9]/,
    /^(?:qwen3?-(?:max|plus|turbo|flash)|qwen(?:3\.\d|[4-9])|qwq)/,
    /^(?:doubao|seed)-/,
  ],
  'url-context': [
    // Anthropic excludes Opus 5, though not its successors.
    /^claude-(?!opus-5(?:-\d{8})?$)(?:3[.-][57]|[a-z]+-[4-9])/,
    /^gemini-(?:2\.5|[3-9]|[a-z]+-latest)(?!.*(?:image|tts|live|audio|embedding))/,
    /^qwen3-max/,
  ],
}

export const isServerToolModelEligible = (model: Named, kind: ServerToolKind): boolean => {
  const name = getFamilyName(getRawModelId(model))
  return ELIGIBLE[kind].some((pattern) => pattern.test(name))
}

/** Qwen models that can search the web over the Responses API. */
export const servesResponsesWebSearch = (model: Named): boolean =>
  /^(?:qwen3-max|qwen3\.\d-|qwen-(?:plus|flash))/.test(getLowerBaseModelName(getRawModelId(model)))

import { toToolAddress } from '@shared/data/codingTool'
import { ENDPOINT_TYPE, type EndpointType, type Model } from '@shared/data/model'
import { CodeCli, isApiGatewayProviderId } from '@shared/data/preference'
import {
  getEndpointUrl,
  isOllamaProvider,
  matchesPreset,
  type Provider,
  resolveBaseURL,
} from '@shared/data/provider'

/** Ollama serves OpenAI's API beside its own. */
export const OPENAI_LIKE_ENDPOINTS: readonly EndpointType[] = [
  ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS,
  ENDPOINT_TYPE.OLLAMA_CHAT,
]

/** The languages that a tool speaks, the best first. A tool that isn't here takes no model of ours. */
const TOOL_ENDPOINTS: Partial<Record<CodeCli, readonly EndpointType[]>> = {
  [CodeCli.CLAUDE_CODE]: [ENDPOINT_TYPE.ANTHROPIC_MESSAGES],
  [CodeCli.OPENAI_CODEX]: [ENDPOINT_TYPE.OPENAI_RESPONSES],
  [CodeCli.OPEN_CODE]: [
    ...OPENAI_LIKE_ENDPOINTS,
    ENDPOINT_TYPE.OPENAI_RESPONSES,
    ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
    ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT,
  ],
  [CodeCli.GEMINI_CLI]: [ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT],
  [CodeCli.QWEN_CODE]: OPENAI_LIKE_ENDPOINTS,
  [CodeCli.KIMI_CODE]: OPENAI_LIKE_ENDPOINTS,
}

interface Endpoint {
  type: EndpointType
  /** As the tool wants it in its settings; empty when the provider has none for it. */
  baseUrl: string
}

/** Where a tool finds a model: the one place that writing and comparing ask. */
export function findToolEndpoint(
  cliTool: CodeCli,
  provider: Provider,
  model?: Pick<Model, 'endpointTypes'> | null,
): Endpoint {
  const endpoints = toolEndpoints(cliTool, provider)
  const wished = [...(model?.endpointTypes ?? []), provider.defaultChatEndpoint]
  const found = wished.flatMap((type) => endpoints.find((endpoint) => endpoint.type === type) ?? [])[0]
  return found ?? endpoints[0] ?? { type: ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS, baseUrl: '' }
}

/** Every address that a tool's files may hold for this provider. */
export const providerBaseUrls = (provider: Provider, cliTool: CodeCli): string[] => [
  ...new Set(toolEndpoints(cliTool, provider).map(({ baseUrl }) => baseUrl)),
]

function toolEndpoints(cliTool: CodeCli, provider: Provider): Endpoint[] {
  const types = TOOL_ENDPOINTS[cliTool] ?? []
  if (cliTool === CodeCli.GEMINI_CLI) {
    const baseUrl = resolveGeminiBaseUrl(provider)
    return baseUrl ? [{ type: ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT, baseUrl }] : []
  }
  return types.flatMap((type) => {
    const baseUrl = addressOf(cliTool, provider, type)
    return baseUrl ? [{ type, baseUrl }] : []
  })
}

function addressOf(cliTool: CodeCli, provider: Provider, type: EndpointType): string {
  const baseUrl = getEndpointUrl(provider.endpointConfigs?.[type])
  if (!baseUrl) return ''
  if (isOllamaProvider(provider)) return toToolAddress(cliTool, baseUrl.replace(/\/(?:api|v1)?\/*$/, ''))
  // The mark says that the version has been seen to.
  return toToolAddress(cliTool, `${resolveBaseURL(baseUrl, provider, type).baseURL}#`)
}

/** Services that offer Google's API beside OpenAI's, below the same host. */
const GEMINI_AGGREGATORS = { aihubmix: 'https://aihubmix.com/gemini' } as const

export function resolveGeminiBaseUrl(provider: Provider): string {
  const { endpointConfigs = {}, defaultChatEndpoint = ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS } = provider
  if (isApiGatewayProviderId(provider.id))
    return toToolAddress(CodeCli.GEMINI_CLI, Object.values(endpointConfigs)[0]?.baseUrl ?? '')
  const own = addressOf(CodeCli.GEMINI_CLI, provider, ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT)
  if (own) return own
  const chat = endpointConfigs[defaultChatEndpoint]?.baseUrl ?? ''
  for (const [id, address] of Object.entries(GEMINI_AGGREGATORS))
    if (matchesPreset(provider, id as keyof typeof GEMINI_AGGREGATORS))
      return chat ? `${chat.replace(/\/+$/, '').replace(/\/v1$/, '')}/gemini` : address
  return ''
}

/** A model without a list of its own is served wherever its provider serves. */
export function modelSupportsCliTool(
  cliTool: CodeCli,
  model: Pick<Model, 'endpointTypes'>,
  provider: Provider,
): boolean {
  const types = TOOL_ENDPOINTS[cliTool] ?? []
  if (model.endpointTypes?.length) return model.endpointTypes.some((type) => types.includes(type))
  return toolEndpoints(cliTool, provider).length > 0
}

import type { Options } from '@anthropic-ai/claude-agent-sdk'
import { createHash } from 'node:crypto'

import { formatGatewayModelId } from '@shared/ai/gatewayModelId'
import type { Agent } from '@shared/data/agent'
import {
  ENDPOINT_TYPE,
  getRawModelId,
  type Model,
  parseUniqueModelId,
  type ThinkingOption,
} from '@shared/data/model'
import {
  type CredentialReceipt,
  isExternalCliProvider,
  isLoginBasedProvider,
  isOllamaProvider,
  type Provider,
  resolveBaseURL,
} from '@shared/data/provider'
import { type AiUsagePricingSnapshot, createAiUsagePricingSnapshot } from '@shared/data/usage'

import {
  getExtraHeaders,
  resolveAiSdkProviderId,
  resolveEffectiveEndpoint,
} from '../../ai/providers/endpoints'
import { defaultAppHeaders, requireSendable } from '../../ai/providers/requestHeaders'
import { encodeEmissions, resolveReasoningInvocation } from '../../ai/requests/reasoning'
import { application } from '../../core/application'
import { t } from '../../core/i18n'
import { modelService } from '../../data/model/ModelService'
import { providerRegistryService } from '../../data/provider/ProviderRegistryService'
import { providerService } from '../../data/provider/ProviderService'

/**
 * How the agent's program reaches its models:
 *
 * - "external-cli": by the person's own account with the program's maker.
 * - "direct": at a service that speaks the program's own language.
 * - "gateway": at our own gateway, which speaks it for all others.
 */
export interface ModelRoute extends RouteFacts {
  env: Record<string, string>
  usageCapture: UsageCapture
  /** Nobody takes this way any more. */
  close(): void
}

interface RouteFacts {
  branch: 'external-cli' | 'gateway' | 'direct'
  /** For what the program wants a model → how it is to name that one. */
  modelIds: { primary: string; opus: string; sonnet: string; haiku: string }
  baseUrl?: string
  /** Changes with the keys, and doesn't give them away. */
  credentials?: string
}

/** Who records what the requests have cost: the gateway's own calls, or we by what the program reports. */
export type UsageCapture =
  | { owner: 'provider-calls' }
  | { owner: 'agent-sdk'; provider: Provider; credentialReceipt: CredentialReceipt; models: FrozenModel[] }

/** A model with its prices as they were when the program was started. */
interface FrozenModel {
  modelId: string
  modelName: string
  pricingSnapshot: AiUsagePricingSnapshot | null
  /** The names under which the program may report it. */
  aliases: string[]
}

interface ModelRef {
  provider: Provider
  model: Model
}

interface Roles {
  primary: ModelRef
  plan: ModelRef
  small: ModelRef
}

export const deriveRouteFacts = (agent: Agent, modelId: string): RouteFacts =>
  factsOf(rolesOf(agent, modelId))

export async function resolveClaudeCodeRuntimeRoute(
  sessionId: string,
  agent: Agent,
  modelId: string,
): Promise<ModelRoute> {
  const roles = rolesOf(agent, modelId)
  const facts = factsOf(roles)
  const { provider } = roles.primary
  const models = freezeModels(roles, facts)
  if (facts.branch === 'external-cli') {
    const credentialReceipt = { attribution: 'auth', method: 'external-cli' } as const
    const usageCapture = { owner: 'agent-sdk', provider, credentialReceipt, models } as const
    return { ...facts, env: modelNames(facts), usageCapture, close: () => {} }
  }
  if (facts.branch === 'direct') {
    const { value, apiKeySelection: credentialReceipt } = providerService.resolveApiKey(provider.id)
    // A local server takes any key, and the program doesn't start without one.
    const apiKey = requireSendable(value) || (isOllamaProvider(provider) ? 'ollama' : '')
    return {
      ...facts,
      env: {
        ...modelNames(facts),
        ...access(agent, facts.baseUrl!, apiKey, { ...defaultAppHeaders(), ...getExtraHeaders(provider) }),
      },
      usageCapture: { owner: 'agent-sdk', provider, credentialReceipt, models },
      close: () => {},
    }
  }
  const { baseUrl, apiKey, usageHeaders, close } = await application
    .get('ApiGatewayService')
    .openAgentSession(sessionId, () =>
      application.get('AgentSessionRuntimeService').getActiveUsageContext(sessionId),
    )
  const env = { ...modelNames(facts), ...access(agent, baseUrl, apiKey, usageHeaders) }
  return { ...facts, env, usageCapture: { owner: 'provider-calls' }, close }
}

const modelNames = ({ modelIds }: RouteFacts) => ({
  ANTHROPIC_MODEL: modelIds.primary,
  ANTHROPIC_DEFAULT_OPUS_MODEL: modelIds.opus,
  ANTHROPIC_DEFAULT_SONNET_MODEL: modelIds.sonnet,
  ANTHROPIC_DEFAULT_HAIKU_MODEL: modelIds.haiku,
})

const access = (agent: Agent, baseUrl: string, apiKey: string, headers: Record<string, string>) => ({
  ANTHROPIC_BASE_URL: baseUrl,
  ...(apiKey && { ANTHROPIC_API_KEY: apiKey, ANTHROPIC_AUTH_TOKEN: apiKey }),
  ANTHROPIC_CUSTOM_HEADERS:
    mergeAnthropicCustomHeaders(agent.configuration?.env_vars?.ANTHROPIC_CUSTOM_HEADERS, headers) ?? '',
})

// ---- which way ----------------------------------------------------------------------------------------------

/** The agent's further models go with its own; a person who chose another model for the turn means that one alone. */
function rolesOf(agent: Agent, modelId: string): Roles {
  const primary = resolveRuntimeModelRef(modelId)
  const { planModel, smallModel } = modelId === agent.model ? agent : {}
  return {
    primary,
    plan: planModel ? resolveRuntimeModelRef(planModel) : primary,
    small: smallModel ? resolveRuntimeModelRef(smallModel) : primary,
  }
}

function resolveRuntimeModelRef(uniqueModelId: string): ModelRef {
  const { providerId, modelId } = parseUniqueModelId(uniqueModelId)
  return {
    provider: providerService.getByProviderId(providerId),
    model: modelService.getByKey(providerId, modelId),
  }
}

function factsOf({ primary, plan, small }: Roles): RouteFacts {
  const refs = [primary, plan, small]
  const { provider } = primary
  const isOneProvider = refs.every((ref) => ref.provider.id === provider.id)
  const namesBy = (nameOf: (ref: ModelRef) => string) => ({
    primary: nameOf(primary),
    opus: nameOf(plan),
    sonnet: nameOf(primary),
    haiku: nameOf(small),
  })
  if (isExternalCliProvider(provider)) {
    // Their account knows the models of nobody else.
    const nameOf = (ref: ModelRef) =>
      getRawModelId(ref.provider.id === provider.id ? ref.model : primary.model)
    return { branch: 'external-cli', modelIds: namesBy(nameOf) }
  }
  const addresses = new Set(refs.map(findOwnAddress))
  const [baseUrl] = addresses
  if (isOneProvider && addresses.size === 1 && baseUrl) {
    const keys = providerService.getApiKeys(provider.id, { enabled: true }).map(({ key }) => key)
    const modelIds = namesBy(({ model }) => getRawModelId(model))
    return { branch: 'direct', modelIds, baseUrl, credentials: fingerprintCredentials(keys) }
  }
  // The gateway offers none of its models, and the program would only say that they may not exist.
  if (!provider.isEnabled) throw new Error(t('agent.session.provider_off', { provider: provider.name }))
  const nameOf = (ref: ModelRef) => formatGatewayModelId(ref.provider.id, getRawModelId(ref.model))
  return { branch: 'gateway', modelIds: namesBy(nameOf) }
}

/** Where the model speaks the program's language, if it does so for a plain key. The program adds "/v1" by itself. */
function findOwnAddress({ provider, model }: ModelRef): string | undefined {
  const { endpointType, baseUrl } = resolveEffectiveEndpoint(provider, model)
  const isSpoken =
    endpointType === ENDPOINT_TYPE.ANTHROPIC_MESSAGES &&
    resolveAiSdkProviderId(provider, endpointType) === 'anthropic' &&
    !isLoginBasedProvider(provider)
  if (!isSpoken) return undefined
  return /^(.+)\/v1$/.exec(resolveBaseURL(baseUrl, provider, endpointType).baseURL)?.[1]
}

const fingerprintCredentials = (keys: readonly string[]): string =>
  createHash('sha256').update(JSON.stringify(keys)).digest('hex')

// ---- what it costs ------------------------------------------------------------------------------------------

function freezeModels(roles: Roles, { modelIds }: RouteFacts): FrozenModel[] {
  const named = [
    [modelIds.primary, roles.primary],
    [modelIds.opus, roles.plan],
    [modelIds.haiku, roles.small],
  ] as const
  const models = new Map<string, FrozenModel>()
  for (const [sdkModelId, { model }] of named) {
    const { modelId } = parseUniqueModelId(model.id)
    const known = models.get(modelId) ?? {
      modelId,
      modelName: model.name,
      pricingSnapshot: createAiUsagePricingSnapshot(model.pricing),
      aliases: [],
    }
    known.aliases = [...new Set([...known.aliases, sdkModelId, model.apiModelId, modelId])]
    models.set(modelId, known)
  }
  return [...models.values()]
}

// ---- headers and thinking -----------------------------------------------------------------------------------

type HeaderSource = string | Record<string, string> | undefined

/** One header a line, in the order of their names; of two that are called alike the later one counts. */
function mergeAnthropicCustomHeaders(...sources: HeaderSource[]): string | undefined {
  const headers = new Map<string, string>()
  for (const [name, value] of sources.flatMap(readHeaders)) {
    if (name) headers.set(name.toLowerCase(), `${name}: ${value}`)
  }
  if (headers.size === 0) return undefined
  return [...headers.keys()]
    .toSorted()
    .map((name) => headers.get(name))
    .join('\n')
}

function readHeaders(source: HeaderSource = ''): [name: string, value: string][] {
  if (typeof source !== 'string') return Object.entries(source)
  return source.split(/\r?\n/).flatMap((line) => {
    const colon = line.indexOf(':')
    return colon < 0 ? [] : [[line.slice(0, colon).trim(), line.slice(colon + 1).trim()]]
  })
}

const ANTHROPIC = {
  id: 'anthropic',
  presetProviderId: 'anthropic',
  defaultChatEndpoint: ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
}

/** In the program's own words: whoever serves the model, it is asked as its maker's would be. */
export function resolveClaudeCodeThinkingOptions(
  modelId: string,
  selection: ThinkingOption,
): Pick<Options, 'effort' | 'thinking'> {
  const { model } = resolveRuntimeModelRef(modelId)
  const { wire } = providerRegistryService.resolveReasoningProfile(
    ANTHROPIC,
    model,
    ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
  )
  // The program knows no thinking between tools alone, so the lowest effort has to do.
  const profile = 'disabled' in wire ? wire : { ...wire, least: undefined }
  const maxTokens = model.maxOutputTokens
  const { effort, thinking } = encodeEmissions(
    resolveReasoningInvocation({ model, profile, selection, maxTokens }),
  )
  return { ...(effort !== undefined && { effort }), ...(thinking !== undefined && { thinking }) } as Pick<
    Options,
    'effort' | 'thinking'
  >
}

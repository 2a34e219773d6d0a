import {
  CHAT_ENDPOINT_TYPES,
  ENDPOINT_TYPE,
  endpointLabelKey,
  traitsOf,
  type EndpointType,
  isModelChatEndpointType,
  USED_ENDPOINT_TYPES,
} from '@shared/data/model'
import {
  type AuthConfig,
  type CreateProviderDto,
  type EndpointConfigs,
  hasEndpoint,
  isCanonicalPresetProvider,
  isLoginBasedProvider,
  matchesPreset,
  type Provider,
} from '@shared/data/provider'

import { validateApiHost } from '../connection/endpoints'

/** What the user creates or changes. */
export type ProviderEditorMode =
  | { kind: 'edit'; provider: Provider }
  | { kind: 'duplicate'; source: Provider }
  | { kind: 'create-custom' }

export type LogoEdit = { kind: 'image'; file: File } | { kind: 'key'; key: string } | { kind: 'default' }

export type ProviderEditorSubmit =
  | { mode: 'edit'; name: string; defaultChatEndpoint: EndpointType; logo?: LogoEdit }
  | ({ mode: 'create'; name: string; defaultChatEndpoint: EndpointType; logo?: LogoEdit } & Pick<
      CreateProviderDto,
      'presetProviderId' | 'endpointConfigs' | 'authConfig' | 'apiKeys'
    >)

export type EndpointUrls = Partial<Record<EndpointType, string>>

const USUAL_ENDPOINT = ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS

/** Where a custom provider can answer chats … */
export const CUSTOM_PROVIDER_TEXT_ENDPOINTS: readonly EndpointType[] = CHAT_ENDPOINT_TYPES
export const isCustomProviderTextEndpoint = isModelChatEndpointType
/** … and make pictures, too. */
const CUSTOM_PROVIDER_ENDPOINTS = USED_ENDPOINT_TYPES.filter((type) =>
  ['chat', 'image'].includes(traitsOf(type).use!),
)

export const SECONDARY_ENDPOINT_LABELS: readonly { type: EndpointType; labelKey: string }[] =
  CUSTOM_PROVIDER_ENDPOINTS.filter((type) => type !== USUAL_ENDPOINT).map((type) => ({
    type,
    labelKey: endpointLabelKey(type),
  }))

const isFilled = (urls: EndpointUrls) => (type: EndpointType) => Boolean(urls[type]?.trim())

interface CustomEndpoints {
  endpointUrls: EndpointUrls
  preferredChatEndpoint: EndpointType
}

export function getCustomProviderDefaultChatEndpoint({
  endpointUrls,
  preferredChatEndpoint,
}: CustomEndpoints): EndpointType {
  const order = [preferredChatEndpoint, ...CUSTOM_PROVIDER_TEXT_ENDPOINTS]
  return order.find(isFilled(endpointUrls)) ?? USUAL_ENDPOINT
}

const toEndpointConfigs = (urls: EndpointUrls): EndpointConfigs =>
  Object.fromEntries(
    CUSTOM_PROVIDER_ENDPOINTS.filter(isFilled(urls)).map((type) => [type, { baseUrl: urls[type]!.trim() }]),
  )

const buildCustomProviderCreationPayload = (endpoints: CustomEndpoints) => ({
  defaultChatEndpoint: getCustomProviderDefaultChatEndpoint(endpoints),
  endpointConfigs: toEndpointConfigs(endpoints.endpointUrls),
})

/** Which endpoint chats use after a URL was typed: the only one that there is, or one that is still there. */
export function followTypedUrl({ endpointUrls, preferredChatEndpoint }: CustomEndpoints): EndpointType {
  const filled = CUSTOM_PROVIDER_TEXT_ENDPOINTS.filter(isFilled(endpointUrls))
  const isPreferred = filled.length > 1 && filled.includes(preferredChatEndpoint)
  return isPreferred ? preferredChatEndpoint : (filled[0] ?? USUAL_ENDPOINT)
}

export type InvalidUrl =
  | { field: 'textEndpointRequired' }
  | { field: 'endpointUrl'; endpointType: EndpointType }

export function findInvalidCustomProviderEndpointUrl(urls: EndpointUrls): InvalidUrl | undefined {
  const endpointType = CUSTOM_PROVIDER_ENDPOINTS.find((type) => !validateApiHost(urls[type]))
  return endpointType && { field: 'endpointUrl', endpointType }
}

export const findInvalidCustomProviderCreationUrl = (urls: EndpointUrls): InvalidUrl | undefined =>
  CUSTOM_PROVIDER_TEXT_ENDPOINTS.some(isFilled(urls))
    ? findInvalidCustomProviderEndpointUrl(urls)
    : { field: 'textEndpointRequired' }

const EMPTY_AUTH: Readonly<Record<string, AuthConfig>> = {
  'iam-azure': { type: 'iam-azure', apiVersion: '' },
  'iam-aws': { type: 'iam-aws', region: '' },
  'api-key-aws': { type: 'api-key-aws', region: '' },
  'iam-gcp': { type: 'iam-gcp', project: '', location: '' },
  oauth: { type: 'oauth', clientId: '' },
}
/** Credentials are never copied. */
const emptyAuthConfigFor = (authType: string): AuthConfig => EMPTY_AUTH[authType] ?? { type: 'api-key' }

/** Accounts in a cloud are told apart by what the settings of the provider ask for. */
export const duplicateNeedsBaseUrl = ({ authType }: Pick<Provider, 'authType'>): boolean =>
  authType === 'api-key' || authType === 'iam-azure'

/** Services of which people have several accounts or servers, each with an address of its own. */
export function isProviderPresetInstanceSource(provider: Provider): boolean {
  const { id, authType, defaultChatEndpoint } = provider
  if (!isCanonicalPresetProvider(provider) || isLoginBasedProvider(provider) || id === 'copilot') return false
  if (authType !== 'api-key' && authType !== 'iam-azure') return false
  return defaultChatEndpoint
    ? hasEndpoint(provider, defaultChatEndpoint)
    : id === 'new-api' && hasEndpoint(provider, USUAL_ENDPOINT)
}

export interface ProviderDraft {
  name: string
  baseUrl: string
  apiKey: string
  logo: string | undefined
  stagedFile: File | undefined
  logoDirty: boolean
  endpointUrls: EndpointUrls
  preferredChatEndpoint: EndpointType
  secondaryUrls: EndpointUrls
}

/** What the drawer hands over; nothing while the provider has no name. */
export function buildSubmit(
  mode: ProviderEditorMode | undefined,
  draft: ProviderDraft,
): ProviderEditorSubmit | undefined {
  const name = draft.name.trim()
  if (!name || !mode) return undefined
  const logo = toLogoEdit(draft)
  const key = draft.apiKey.trim()
  const apiKeys = key ? [{ id: crypto.randomUUID(), key, isEnabled: true }] : undefined
  switch (mode.kind) {
    case 'edit': {
      const { defaultChatEndpoint = USUAL_ENDPOINT } = mode.provider
      return { mode: 'edit', name, defaultChatEndpoint, ...(logo && { logo }) }
    }
    case 'create-custom':
      return {
        mode: 'create',
        name,
        ...buildCustomProviderCreationPayload(draft),
        authConfig: { type: 'api-key' },
        ...(apiKeys && { apiKeys }),
        ...(logo && { logo }),
      }
    case 'duplicate': {
      const { source } = mode
      const endpointConfigs = duplicateNeedsBaseUrl(source)
        ? toEndpointConfigs(getDuplicateUrls(source, draft))
        : {}
      return {
        mode: 'create',
        name,
        defaultChatEndpoint: source.defaultChatEndpoint ?? USUAL_ENDPOINT,
        presetProviderId: source.presetProviderId,
        authConfig: emptyAuthConfigFor(source.authType),
        ...(Object.keys(endpointConfigs).length > 0 && { endpointConfigs }),
        ...(duplicateNeedsBaseUrl(source) && apiKeys && { apiKeys }),
        ...(logo && { logo }),
      }
    }
    default:
      throw new Error(`Unhandled provider editor mode kind: ${(mode as { kind: string }).kind}`)
  }
}

/** New API answers every kind of chat at the one address that is typed. */
export function getDuplicateUrls(
  source: Provider,
  { baseUrl, secondaryUrls }: Pick<ProviderDraft, 'baseUrl' | 'secondaryUrls'>,
): EndpointUrls {
  const primary = matchesPreset(source, 'new-api')
    ? CUSTOM_PROVIDER_TEXT_ENDPOINTS
    : [source.defaultChatEndpoint ?? USUAL_ENDPOINT]
  const typed = Object.entries(secondaryUrls).filter(([, url]) => url.trim())
  return { ...Object.fromEntries(primary.map((type) => [type, baseUrl])), ...Object.fromEntries(typed) }
}

function toLogoEdit({ stagedFile, logoDirty, logo }: ProviderDraft): LogoEdit | undefined {
  if (stagedFile) return { kind: 'image', file: stagedFile }
  if (!logoDirty) return undefined
  return logo ? { kind: 'key', key: logo } : { kind: 'default' }
}

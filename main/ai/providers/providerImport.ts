import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'

import { isDataApiNotFoundError } from '@shared/data/api/errors'
import { ENDPOINT_TYPE, type EndpointType } from '@shared/data/model'
import { CreateProviderSchema, getEndpointUrl, maskApiKey, type Provider } from '@shared/data/provider'
import type { HandlersOf } from '@shared/ipc/define'
import type { ProviderImport, providerImportRoutes } from '@shared/ipc/providerImport'
import { parseJSON } from '@shared/utils/parseJson'
import { z } from 'zod'

import { loggerService } from '../../core/logger'
import { providerService } from '../../data/provider/ProviderService'
import { openSettingsInMainWindow } from '../../services/windows/mainWindowRequests'

const logger = loggerService.withContext('ProviderImport')

const LinkedProviderSchema = z.object({
  id: CreateProviderSchema.shape.providerId,
  apiKey: z.string().trim().min(1),
  baseUrl: z
    .string()
    .trim()
    .pipe(z.url({ protocol: /^https?$/ }))
    .transform(spellAddress),
  name: z.string().trim().min(1).optional(),
  type: z.string().optional(),
})
type LinkedProvider = z.infer<typeof LinkedProviderSchema>

/** As it is asked: letters that look like others, or turn round their order, are told apart. */
function spellAddress(address: string): string {
  const { href } = new URL(address)
  return address.endsWith('/') ? href : href.replace(/\/$/, '')
}

/** What links have brought, until the person has decided. Pages know it by an id, since their addresses are stored. */
const waiting = new Map<string, LinkedProvider>()

/** "zentristudio://providers/api-keys?v=1&data=…" asks whether a provider with its key may be added. */
export function importLinkedProvider(link: URL): void {
  if (link.pathname !== '/api-keys') return logger.error(`Unknown providers link: ${link.pathname}`)
  const parsed = LinkedProviderSchema.safeParse(readData(link))
  // Whoever clicks twice is asked once.
  const earlier = [...waiting].find(([, provider]) => isDeepStrictEqual(provider, parsed.data))
  const requestId = earlier?.[0] ?? randomUUID()
  if (parsed.success) waiting.set(requestId, parsed.data)
  else
    logger.error(
      'A link holds no valid provider',
      parsed.error.issues.map(({ path }) => path.join('.')),
    )
  // The page also says so when there is nothing to add.
  openSettingsInMainWindow(`/settings/provider?addProviderData=${requestId}`)
}

/** Base64 of either alphabet with JSON in it, which some programs write as JavaScript does. */
function readData({ searchParams }: URL): unknown {
  // A "+" in an address reads as a blank.
  const text = Buffer.from(searchParams.get('data')?.replaceAll(' ', '+') ?? '', 'base64').toString()
  return parseJSON(text) ?? parseJSON(text.replaceAll("'", '"').replaceAll(/[()]/g, ''))
}

export const providerImportHandlers: HandlersOf<typeof providerImportRoutes> = {
  'provider_import.get': ({ requestId }) => {
    const linked = waiting.get(requestId)
    return linked ? describe(linked) : null
  },
  'provider_import.accept': ({ requestId }) => {
    const linked = waiting.get(requestId)
    if (!linked) throw new Error('The link has been dealt with already')
    waiting.delete(requestId)
    store(linked)
  },
  'provider_import.decline': ({ requestId }) => void waiting.delete(requestId),
}

function describe({ id, apiKey, baseUrl, name }: LinkedProvider): ProviderImport {
  const provider = findProvider(id)
  const endpoints = provider?.endpointConfigs ?? {}
  const isKnown = Object.values(endpoints).some((endpoint) =>
    isSameAddress(getEndpointUrl(endpoint), baseUrl),
  )
  const movesKeys = provider !== undefined && !isKnown
  const current = provider?.defaultChatEndpoint && endpoints[provider.defaultChatEndpoint]
  return {
    providerId: id,
    // A new name could hide whose keys it is about.
    name: provider?.name ?? name ?? id,
    isNew: !provider,
    maskedKey: maskApiKey(apiKey),
    address: baseUrl,
    movesKeys,
    formerAddress: (movesKeys && (current || Object.values(endpoints)[0])?.baseUrl) || undefined,
  }
}

/** The whole of it: another scheme, port or path can belong to somebody else. */
function isSameAddress(one: string | undefined, other: string): boolean {
  const [a, b] = [one, other].map((address) => URL.parse(address ?? '')?.href.replace(/\/+$/, ''))
  return a !== undefined && a === b
}

/** Of a provider that is there it changes the name, the endpoint for chats and the address of that one. */
function store({ id, apiKey, baseUrl, name, type }: LinkedProvider): void {
  const provider = findProvider(id)
  const defaultChatEndpoint = resolveDefaultEndpoint(type)
  const endpointConfigs = {
    ...provider?.endpointConfigs,
    [defaultChatEndpoint]: { ...provider?.endpointConfigs?.[defaultChatEndpoint], baseUrl },
  }
  if (provider) providerService.update(id, { name, defaultChatEndpoint, endpointConfigs })
  else providerService.create({ providerId: id, name: name ?? id, defaultChatEndpoint, endpointConfigs })
  providerService.addApiKey(id, apiKey)
}

function findProvider(id: string): Provider | undefined {
  try {
    return providerService.getByProviderId(id)
  } catch (error) {
    if (isDataApiNotFoundError(error)) return undefined
    throw error
  }
}

/** The kinds of provider that links name. */
function resolveDefaultEndpoint(type: string | undefined): EndpointType {
  switch (type) {
    case 'anthropic':
    case 'vertex-anthropic':
      return ENDPOINT_TYPE.ANTHROPIC_MESSAGES
    case 'openai-response':
      return ENDPOINT_TYPE.OPENAI_RESPONSES
    case 'gemini':
    case 'vertexai':
      return ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT
    case 'ollama':
      return ENDPOINT_TYPE.OLLAMA_CHAT
    default:
      return ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS
  }
}

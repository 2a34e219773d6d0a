import { randomBytes } from 'node:crypto'

import { GROK_CLI_PROVIDER_ID, OPENAI_CODEX_PROVIDER_ID } from '@shared/data/provider'
import type { ServiceHost } from '@shared/ipc/oauth'
import { VORELITH_PROTOCOL } from '@shared/ipc/protocol'
import { isRecord } from '@shared/utils/isRecord'
import { z } from 'zod'

import { providerService } from '../../../data/provider/ProviderService'
import { customFetch } from '../fetch/customFetch'
import type { DeviceCodeConfig } from './DeviceCodeTransport'
import type { DeepLinkConfig } from './DeepLinkCallbackTransport'
import { OAuthServiceError } from './errors'
import type { LoopbackConfig } from './LoopbackCallbackTransport'
import { type OAuthTokenData, PkceOAuthClient } from './PkceOAuthClient'
import type { Registrations } from './registrations'

/** How people sign in to a provider. */
export interface OAuthProviderDefinition {
  providerId: string
  clientId: string
  transport:
    | { type: 'loopback'; config: LoopbackConfig }
    | { type: 'deep-link'; config: DeepLinkConfig }
    | { type: 'device'; config: DeviceCodeConfig }
  createClient: () => PkceOAuthClient | Promise<PkceOAuthClient>
  extractAccountId?: (accessToken: string) => string | null
  /** What else a new sign-in brings. */
  afterPersistTokens?: (tokens: OAuthTokenData) => Promise<{ apiKeys: string }>
  /** The gateways between which people can choose. */
  hosts?: readonly ServiceHost[]
  /** Without its sign-in the provider is of no use. */
  clearDisablesProvider?: boolean
}

type Definitions = Readonly<Record<string, OAuthProviderDefinition>>

/** The providers that this build is registered with, by id. */
export function createOAuthProviderDefinitions(registrations: Registrations): Definitions {
  const { copilot, zentriin, [OPENAI_CODEX_PROVIDER_ID]: codex, [GROK_CLI_PROVIDER_ID]: grok } = registrations
  const definitions = [
    codex && defineCodex(codex),
    grok && defineGrok(grok),
    copilot && defineCopilot(copilot),
    zentriin && defineZentriIn(zentriin),
  ]
  return Object.fromEntries(definitions.flatMap((it) => (it ? [[it.providerId, it]] : [])))
}

type Registration<Id extends keyof Registrations> = NonNullable<Registrations[Id]>

function toLoopback(redirectUri: string): OAuthProviderDefinition['transport'] {
  const { hostname, pathname, port } = new URL(redirectUri)
  // Browsers try either address for this name.
  const hosts = hostname === 'localhost' ? ['127.0.0.1', '::1'] : [hostname.replace(/^\[|\]$/g, '')]
  return { type: 'loopback', config: { redirectUri, path: pathname, port: Number(port || 80), hosts } }
}

// ---- OpenAI Codex ---------------------------------------------------------------------------------------

const defineCodex = (registration: Registration<'openai-codex'>): OAuthProviderDefinition => ({
  providerId: OPENAI_CODEX_PROVIDER_ID,
  clientId: registration.clientId,
  transport: toLoopback(registration.redirectUri),
  createClient: () => new PkceOAuthClient(registration),
  extractAccountId: extractCodexAccountId,
  clearDisablesProvider: true,
})

const CODEX_CONFIG = { JWT_CLAIM_PATH: 'https://api.openai.com/auth' }

/** The token says whose it is. It is only read here; the service checks it with every request. */
export function extractCodexAccountId(accessToken: string): string | null {
  const parts = accessToken.split('.')
  if (parts.length !== 3) return null
  try {
    const payload: unknown = JSON.parse(Buffer.from(parts[1]!, 'base64url').toString())
    const account = isRecord(payload) && payload[CODEX_CONFIG.JWT_CLAIM_PATH]
    const id = isRecord(account) && account['chatgpt_account_id']
    return typeof id === 'string' && id ? id : null
  } catch {
    return null // Another kind of token.
  }
}

// ---- Grok CLI -------------------------------------------------------------------------------------------

function defineGrok(registration: Registration<'grok-cli'>): OAuthProviderDefinition {
  const { clientId, discoveryUrl, redirectUri, scope } = registration
  let discovered: GrokEndpoints | undefined
  return {
    providerId: GROK_CLI_PROVIDER_ID,
    clientId,
    transport: toLoopback(redirectUri),
    createClient: async () => {
      discovered ??= await discoverGrok(discoveryUrl)
      return new PkceOAuthClient({
        clientId,
        authorizeUrl: discovered.authorization_endpoint,
        tokenUrl: discovered.token_endpoint,
        redirectUri,
        scope,
        extraAuthParams: { nonce: randomBytes(16).toString('hex') },
      })
    },
    clearDisablesProvider: true,
  }
}

const DiscoverySchema = z.object({ authorization_endpoint: z.url(), token_endpoint: z.url() })
type GrokEndpoints = z.infer<typeof DiscoverySchema>

async function discoverGrok(discoveryUrl: string): Promise<GrokEndpoints> {
  const response = await customFetch(discoveryUrl, { headers: { Accept: 'application/json' } })
  if (!response.ok) throw new OAuthServiceError(`xAI OAuth discovery failed: ${response.status}`)
  const endpoints = DiscoverySchema.parse(await response.json())
  for (const endpoint of Object.values(endpoints)) assertXaiEndpoint(endpoint, discoveryUrl)
  return endpoints
}

/** Whoever could change the document on its way must not get the codes and tokens. */
export function assertXaiEndpoint(endpoint: string, discoveryUrl: string): void {
  const { origin, protocol, hostname } = new URL(endpoint)
  const isXai = protocol === 'https:' && /(?:^|\.)x\.ai$/.test(hostname)
  if (!isXai && origin !== new URL(discoveryUrl).origin)
    throw new OAuthServiceError(`xAI OAuth discovery names a foreign address: ${origin}`)
}

// ---- GitHub Copilot -------------------------------------------------------------------------------------

const defineCopilot = (config: Registration<'copilot'>): OAuthProviderDefinition => ({
  providerId: 'copilot',
  clientId: config.clientId,
  transport: { type: 'device', config },
  createClient: () => {
    throw new OAuthServiceError('GitHub renews no tokens')
  },
  clearDisablesProvider: true,
})

// ---- the ZentriIN gateway -------------------------------------------------------------------------------

const ZENTRIIN_PROVIDER_ID = 'zentriin'

function defineZentriIn(registration: Registration<'zentriin'>): OAuthProviderDefinition {
  const { clientId, scope, authorizePath, tokenPath, hosts } = registration
  const redirectUri = `${VORELITH_PROTOCOL}://oauth/${ZENTRIIN_PROVIDER_ID}`
  const getApiHost = () => findApiHost(hosts.map(({ value }) => value))
  return {
    providerId: ZENTRIIN_PROVIDER_ID,
    clientId,
    transport: { type: 'deep-link', config: { redirectUri } },
    createClient: () => {
      const host = getApiHost()
      return new PkceOAuthClient({
        clientId,
        authorizeUrl: host + authorizePath,
        tokenUrl: host + tokenPath,
        redirectUri,
        scope,
      })
    },
    hosts,
    async afterPersistTokens({ access_token }) {
      const host = getApiHost()
      const apiKeys = await fetchZentriInApiKeys(access_token, host)
      keepApiHost(host)
      return { apiKeys }
    },
  }
}

/** The settings show the first gateway as chosen before anybody has chosen one. */
function keepApiHost(host: string): void {
  const { endpointConfigs = {} } = providerService.getByProviderId(ZENTRIIN_PROVIDER_ID)
  const withAddress = Object.entries(endpointConfigs).map(([type, config]) => [
    type,
    { ...config, baseUrl: config?.baseUrl || host },
  ])
  const complete = Object.fromEntries(withAddress) as typeof endpointConfigs
  providerService.update(ZENTRIIN_PROVIDER_ID, { endpointConfigs: complete })
}

/** The gateway that the provider is set to, if it is one of them. */
function findApiHost(hosts: readonly string[]): string {
  const { endpointConfigs = {} } = providerService.getByProviderId(ZENTRIIN_PROVIDER_ID)
  const url = URL.parse(Object.values(endpointConfigs).find((config) => config?.baseUrl)?.baseUrl ?? '')
  return url && hosts.includes(url.hostname) ? url.origin : `https://${hosts[0]}`
}

const ApiKeysResponseSchema = z.array(z.string())

async function fetchZentriInApiKeys(accessToken: string, apiHost: string): Promise<string> {
  const response = await customFetch(`${apiHost}/api/v1/oauth/tokens`, {
    headers: { Authorization: `Bearer ${accessToken}` },
  })
  if (!response.ok) throw new OAuthServiceError(`Failed to fetch API keys: ${response.status}`)
  const keys = ApiKeysResponseSchema.parse(await response.json().catch(() => undefined)).filter(Boolean)
  if (!keys.length) throw new OAuthServiceError('No API keys received')
  return keys.join(',')
}

import type { ServiceHost } from '@shared/ipc/oauth'

import { application } from '../../../core/application'
import { BaseService, Injectable, Phase, ServicePhase } from '../../../core/lifecycle'
import { loggerService } from '../../../core/logger'
import { providerService } from '../../../data/provider/ProviderService'
import { openWebsite } from '../../../services/desktop/openOutside'
import { type AuthenticatedFetch, type Credentials, serveSignIns } from '../fetch/signIn'
import { DeepLinkCallbackTransport } from './DeepLinkCallbackTransport'
import { createOAuthProviderDefinitions, type OAuthProviderDefinition } from './definitions'
import { DeviceCodeTransport } from './DeviceCodeTransport'
import {
  describeOAuthError,
  isTerminalRefreshError,
  OAuthServiceError,
  OAuthTransientError,
  SignedOutError,
} from './errors'
import { LoopbackCallbackTransport } from './LoopbackCallbackTransport'
import type { OAuthTokenData, PkceOAuthClient } from './PkceOAuthClient'
import { readRegistrations } from './registrations'
import { tokenStore } from './tokenStore'

const logger = loggerService.withContext('OAuthRuntimeService')

/** A token that is about to end might do so on its way. */
const TOKEN_EXPIRY_BUFFER_MS = 300_000
const SIGN_IN_TIMEOUT_MS = 300_000

type RefreshOutcome = { status: 'ok'; accessToken: string } | { status: 'terminal' } | { status: 'retriable' }

/** Signs people in to the providers that take no key, keeps their tokens fresh and sends requests with them. */
@Injectable('OAuthRuntimeService')
@ServicePhase(Phase.WhenReady)
export class OAuthRuntimeService extends BaseService {
  private readonly definitions = createOAuthProviderDefinitions(readRegistrations())
  private readonly transports = new Map<string, LoopbackCallbackTransport | DeviceCodeTransport>()
  private readonly deepLinkTransports = new Map<string, DeepLinkCallbackTransport>()
  private readonly refreshPromises = new Map<string, Promise<RefreshOutcome>>()

  protected override onInit(): void {
    this.registerDisposable(serveSignIns(this.authenticatedFetch))
  }

  protected override onStop(): void {
    this.closeTransports()
    this.transports.clear()
    this.deepLinkTransports.clear()
    this.refreshPromises.clear()
  }

  /** Null when this build isn't registered with the provider. */
  getRegistration(providerId: string): { hosts: ServiceHost[] } | null {
    const definition = this.findDefinition(providerId)
    return definition ? { hosts: [...(definition.hosts ?? [])] } : null
  }

  // ---- signing in and out -----------------------------------------------------------------------------

  /** Over the system's browser. Null when `cancelSignIn` came first. The window may have to show a code. */
  async signIn(
    providerId: string,
    windowId: string | null = null,
  ): Promise<{ accountId: string | null } | null> {
    const definition = this.getDefinition(providerId)
    const transport = this.getTransport(definition)
    if (!transport.tryAcquire())
      throw new OAuthServiceError(`A sign-in to ${nameOf(providerId)} is already in progress`)
    const timeout = AbortSignal.timeout(SIGN_IN_TIMEOUT_MS)
    try {
      const tokens = await (transport instanceof LoopbackCallbackTransport
        ? receiveTokens(await definition.createClient(), transport, timeout)
        : transport.waitForTokens(timeout, async (userCode, page) => {
            if (windowId)
              application.get('IpcApiService').send(windowId, 'oauth.user_code', { providerId, userCode })
            await openWebsite(page)
          }))
      if (!tokens) return null
      await this.completeSignIn(definition, tokens)
      logger.info(`${providerId} sign-in succeeded`)
      return this.getAccount(providerId)
    } catch (error) {
      logger.error(`${providerId} sign-in failed`, describeOAuthError(error))
      throw error instanceof OAuthServiceError
        ? error
        : new OAuthServiceError(`The sign-in to ${nameOf(providerId)} failed`, { cause: error })
    } finally {
      transport.close()
    }
  }

  cancelSignIn(providerId: string): void {
    this.transports.get(providerId)?.close()
  }

  /** The window opens the address itself, and hears of the end by the event "oauth.deep_link_result". */
  async startDeepLinkFlow(
    initiatorWindowId: string | null,
    providerId: string,
  ): Promise<{ authUrl: string; state: string }> {
    if (!initiatorWindowId) throw new OAuthServiceError('OAuth flow initiator is not a managed window')
    const definition = this.getDefinition(providerId)
    const transport = this.getDeepLinkTransport(definition)
    const client = await definition.createClient()
    const { authUrl, state, codeVerifier } = client.createAuthorizationRequest()
    transport.registerAuthorizationRequest(state, codeVerifier, initiatorWindowId)
    return { authUrl, state }
  }

  /** A link that belongs to no sign-in under way has no effect. */
  async handleDeepLinkCallback(url: URL): Promise<void> {
    const state = url.searchParams.get('state') ?? ''
    for (const [providerId, transport] of this.deepLinkTransports) {
      const windowId = transport.getInitiatorWindowId(state)
      try {
        const callback = transport.consumeCallback(url)
        if (!callback) continue
        const definition = this.getDefinition(providerId)
        const client = await definition.createClient()
        const tokens = await client.exchangeCode(callback.code, callback.codeVerifier)
        const apiKeys = await this.completeSignIn(definition, tokens)
        transport.sendConsumedResult(callback.initiatorWindowId, { state, apiKeys })
        logger.info(`${providerId} deep-link sign-in succeeded`)
      } catch (error) {
        logger.error(`${providerId} deep-link callback failed`, describeOAuthError(error))
        const { message } = describeOAuthError(error)
        if (windowId) transport.sendConsumedResult(windowId, { state, error: message })
        else
          throw error instanceof OAuthServiceError ? error : new OAuthServiceError(message, { cause: error })
      }
      return
    }
  }

  /** Whether there is a session to work with; one that has ended and can't be renewed is cleared. */
  hasToken(providerId: string): boolean {
    const definition = this.getDefinition(providerId)
    const record = tokenStore.get(providerId)
    if (!record?.accessToken) return false
    if (!isExpired(record) || record.refreshToken) return true
    this.clearSession(definition)
    return false
  }

  getAccount(providerId: string): { accountId: string | null } {
    this.getDefinition(providerId)
    return { accountId: tokenStore.get(providerId)?.accountId ?? null }
  }

  logout(providerId: string): void {
    this.clearSession(this.getDefinition(providerId))
    logger.info(`Cleared ${providerId} OAuth tokens`)
  }

  // ---- requests ---------------------------------------------------------------------------------------

  /** Null when nobody is signed in, or no longer. */
  async getValidAccessToken(
    providerId: string,
    { forceRefresh = false }: { forceRefresh?: boolean } = {},
  ): Promise<Credentials | null> {
    const definition = this.getDefinition(providerId)
    const record = tokenStore.get(providerId)
    if (!record?.accessToken) return null
    const { accessToken, refreshToken, accountId = null } = record
    if (!forceRefresh && !isExpired(record)) return { accessToken, accountId }
    if (!refreshToken) {
      this.clearSession(definition)
      return null
    }
    const outcome = await this.refreshAccessToken(definition, refreshToken)
    if (outcome.status === 'terminal') {
      this.clearSession(definition, refreshToken)
      return null
    }
    if (outcome.status === 'retriable')
      throw new OAuthTransientError(
        `The sign-in to ${nameOf(providerId)} could not be renewed at the moment. Try again.`,
      )
    const current = tokenStore.get(providerId)
    // Somebody has signed in or out meanwhile.
    if (current?.accessToken !== outcome.accessToken) return null
    return { accessToken: outcome.accessToken, accountId: current.accountId ?? null }
  }

  readonly authenticatedFetch: AuthenticatedFetch = async (providerId, buildRequest, doFetch, options) => {
    const { notSignedInMessage = `Not signed in to ${nameOf(providerId)}`, onUnauthorized } = options
    const ask = (credentials: Credentials) => {
      const { input, init } = buildRequest(credentials)
      return doFetch(input, init)
    }
    const credentials = await this.getValidAccessToken(providerId)
    if (!credentials) throw new SignedOutError(notSignedInMessage, providerId)
    let response = await ask(credentials)
    if (response.status !== 401) return response

    // Another request may have met the same refusal and have brought a fresh token already.
    const forceRefresh = tokenStore.get(providerId)?.accessToken === credentials.accessToken
    try {
      const fresh = await this.getValidAccessToken(providerId, { forceRefresh })
      // What the service says of a key would mislead: there is none.
      if (!fresh) throw new SignedOutError(notSignedInMessage, providerId)
      await response.body?.cancel()
      response = await ask(fresh)
    } catch (error) {
      if (!response.bodyUsed) await response.body?.cancel()
      throw error
    }
    if (response.status === 401) await onUnauthorized?.(response)
    return response
  }

  // ---- tokens -----------------------------------------------------------------------------------------

  /** Stores what a new sign-in has brought and switches the provider on. Answers the keys among it. */
  private async completeSignIn(definition: OAuthProviderDefinition, tokens: OAuthTokenData): Promise<string> {
    const { providerId, afterPersistTokens } = definition
    this.persistTokens(definition, tokens)
    const { apiKeys = '' } = (await afterPersistTokens?.(tokens)) ?? {}
    // Here and not in the window, which may have been closed.
    for (const key of apiKeys.split(',')) if (key) providerService.addApiKey(providerId, key)
    providerService.update(providerId, { isEnabled: true })
    return apiKeys
  }

  /** A refresh may leave out what stays; a new sign-in takes nothing over, as it may be another person's. */
  private persistTokens(
    { providerId, clientId, extractAccountId }: OAuthProviderDefinition,
    { access_token, refresh_token, expires_in }: OAuthTokenData,
    refreshed?: string,
  ): void {
    const kept = refreshed === undefined ? null : tokenStore.get(providerId)
    const record = {
      accessToken: access_token,
      refreshToken: refresh_token || kept?.refreshToken,
      expiresAt: expires_in ? Date.now() + expires_in * 1000 : undefined,
      accountId: extractAccountId?.(access_token) ?? kept?.accountId,
    }
    tokenStore.set(providerId, record, clientId, { expectedRefreshToken: refreshed })
  }

  private clearSession(
    { providerId, clearDisablesProvider }: OAuthProviderDefinition,
    expectedRefreshToken?: string,
  ): void {
    tokenStore.clear(providerId, { disableProvider: clearDisablesProvider, expectedRefreshToken })
  }

  /** Everybody who finds the same token expired waits for the same refresh: services take a refresh token once. */
  private refreshAccessToken(
    definition: OAuthProviderDefinition,
    refreshToken: string,
  ): Promise<RefreshOutcome> {
    const key = `${definition.providerId}:${refreshToken}`
    let refresh = this.refreshPromises.get(key)
    if (!refresh) {
      refresh = this.doRefresh(definition, refreshToken).finally(() => this.refreshPromises.delete(key))
      this.refreshPromises.set(key, refresh)
    }
    return refresh
  }

  private async doRefresh(
    definition: OAuthProviderDefinition,
    refreshToken: string,
  ): Promise<RefreshOutcome> {
    try {
      const client = await definition.createClient()
      const tokens = await client.refresh(refreshToken)
      this.persistTokens(definition, tokens, refreshToken)
      return { status: 'ok', accessToken: tokens.access_token }
    } catch (error) {
      logger.error(`Failed to refresh ${definition.providerId} token`, describeOAuthError(error))
      return { status: isTerminalRefreshError(error) ? 'terminal' : 'retriable' }
    }
  }

  // ---- definitions and transports ---------------------------------------------------------------------

  private findDefinition(providerId: string): OAuthProviderDefinition | undefined {
    return Object.hasOwn(this.definitions, providerId) ? this.definitions[providerId] : undefined
  }

  private getDefinition(providerId: string): OAuthProviderDefinition {
    const definition = this.findDefinition(providerId)
    if (!definition) throw new OAuthServiceError(`No OAuth provider registered for provider: ${providerId}`)
    return definition
  }

  private getTransport({ providerId, transport }: OAuthProviderDefinition) {
    if (transport.type === 'deep-link')
      throw new OAuthServiceError(`OAuth provider does not support loopback sign-in: ${providerId}`)
    return getOrCreate(this.transports, providerId, () =>
      transport.type === 'loopback'
        ? new LoopbackCallbackTransport(transport.config)
        : new DeviceCodeTransport(transport.config),
    )
  }

  private getDeepLinkTransport({
    providerId,
    transport,
  }: OAuthProviderDefinition): DeepLinkCallbackTransport {
    if (transport.type !== 'deep-link')
      throw new OAuthServiceError(`OAuth provider does not support deep-link sign-in: ${providerId}`)
    return getOrCreate(
      this.deepLinkTransports,
      providerId,
      () => new DeepLinkCallbackTransport(transport.config),
    )
  }

  private closeTransports(): void {
    for (const transport of this.transports.values()) transport.close()
    for (const transport of this.deepLinkTransports.values()) transport.close()
  }
}

/** As people know it. */
const nameOf = (providerId: string): string => providerService.getByProviderId(providerId).name

async function receiveTokens(
  client: PkceOAuthClient,
  transport: LoopbackCallbackTransport,
  timeout: AbortSignal,
): Promise<OAuthTokenData | null> {
  const { authUrl, state, codeVerifier } = client.createAuthorizationRequest()
  const code = await transport.waitForAuthorizationCode(state, timeout, () => openWebsite(authUrl))
  return code === null ? null : client.exchangeCode(code, codeVerifier)
}

const isExpired = ({ expiresAt }: { expiresAt?: number }) =>
  expiresAt !== undefined && Date.now() >= expiresAt - TOKEN_EXPIRY_BUFFER_MS

function getOrCreate<Value>(map: Map<string, Value>, key: string, create: () => Value): Value {
  let value = map.get(key)
  if (!value) map.set(key, (value = create()))
  return value
}

/** Links of our own scheme with the host "oauth" end a sign-in that a window has begun. */
export const finishSignIn = (link: URL): Promise<void> =>
  application.get('OAuthRuntimeService').handleDeepLinkCallback(link)

import type { AuthConfig } from '@shared/data/provider'

import { providerService } from '../../../data/provider/ProviderService'

interface TokenRecord {
  accessToken?: string
  refreshToken?: string
  /** Milliseconds since 1970; absent when the service doesn't say. */
  expiresAt?: number
  accountId?: string
}

interface Guard {
  /** Writes only while this is still the stored one: somebody may have signed in or out meanwhile. */
  expectedRefreshToken?: string
}

/** Keeps the tokens of a sign-in sealed in its provider's record. They never leave the main process. */
export const tokenStore = {
  get(providerId: string): TokenRecord | null {
    const stored = readOAuth(providerId)
    if (!stored) return null
    const { accessToken, refreshToken, expiresAt, accountId } = stored
    return { accessToken, refreshToken, expiresAt, accountId }
  },

  set(providerId: string, record: TokenRecord, clientId?: string, guard: Guard = {}): void {
    const stored = readOAuth(providerId)
    if (!mayWrite(stored, guard)) return
    const given = Object.entries(record).filter(([, value]) => value)
    const authConfig: AuthConfig = {
      type: 'oauth',
      clientId: clientId || stored?.clientId || '',
      ...(Object.fromEntries(given) as TokenRecord),
    }
    providerService.update(providerId, { authConfig })
  },

  clear(providerId: string, { disableProvider, ...guard }: Guard & { disableProvider?: boolean } = {}): void {
    if (!mayWrite(readOAuth(providerId), guard)) return
    providerService.update(providerId, {
      authConfig: { type: 'api-key' },
      ...(disableProvider && { isEnabled: false }),
    })
  },
}

type OAuthConfig = Extract<AuthConfig, { type: 'oauth' }>

function readOAuth(providerId: string): OAuthConfig | undefined {
  const config = providerService.getAuthConfig(providerId)
  return config?.type === 'oauth' ? config : undefined
}

const mayWrite = (stored: OAuthConfig | undefined, { expectedRefreshToken }: Guard) =>
  expectedRefreshToken === undefined || stored?.refreshToken === expectedRefreshToken

import { createHash, randomBytes } from 'node:crypto'

import { z } from 'zod'

import { customFetch } from '../fetch/customFetch'
import { OAuthHttpError } from './errors'

interface PkceClientConfig {
  clientId: string
  authorizeUrl: string
  tokenUrl: string
  redirectUri: string
  scope: string
  /** Further values of the authorization request; they replace others of the same name. */
  extraAuthParams?: Readonly<Record<string, string>>
}

interface AuthorizationRequest {
  authUrl: string
  /** Comes back with the code, and shows that the answer is to this request. */
  state: string
  /** Proves to the service that whoever brings the code has asked for it. */
  codeVerifier: string
}

export const OAuthTokenResponseSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().optional(),
  expires_in: z.number().optional(),
})
export type OAuthTokenData = z.infer<typeof OAuthTokenResponseSchema>

/** Requests wait for a refresh, so a service that says nothing must not hold them up for long. */
const TIMEOUT_MS = 30_000

/** Speaks OAuth 2.0 as a program does that can keep no secret of its own (RFC 7636). */
export class PkceOAuthClient {
  constructor(private readonly config: PkceClientConfig) {}

  createAuthorizationRequest(): AuthorizationRequest {
    const { clientId, authorizeUrl, redirectUri, scope, extraAuthParams } = this.config
    const codeVerifier = randomBytes(32).toString('base64url')
    const state = randomBytes(16).toString('hex')
    const parameters = {
      response_type: 'code',
      client_id: clientId,
      redirect_uri: redirectUri,
      scope,
      code_challenge: createHash('sha256').update(codeVerifier).digest('base64url'),
      code_challenge_method: 'S256',
      state,
      ...extraAuthParams,
    }
    const url = new URL(authorizeUrl)
    for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value)
    return { authUrl: url.href, state, codeVerifier }
  }

  exchangeCode(code: string, codeVerifier: string): Promise<OAuthTokenData> {
    const { clientId, redirectUri } = this.config
    return this.askForTokens('Failed to exchange code for token', {
      grant_type: 'authorization_code',
      client_id: clientId,
      code,
      code_verifier: codeVerifier,
      redirect_uri: redirectUri,
    })
  }

  refresh(refreshToken: string): Promise<OAuthTokenData> {
    return this.askForTokens('Failed to refresh access token', {
      grant_type: 'refresh_token',
      client_id: this.config.clientId,
      refresh_token: refreshToken,
    })
  }

  private askForTokens(failure: string, values: Record<string, string>): Promise<OAuthTokenData> {
    return askForTokens(this.config.tokenUrl, values, failure)
  }
}

export async function askForTokens(
  tokenUrl: string,
  values: Record<string, string>,
  failure: string,
): Promise<OAuthTokenData> {
  const response = await customFetch(tokenUrl, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams(values).toString(),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (!response.ok) {
    const body = await response.text().catch(() => '') // The status says enough.
    throw new OAuthHttpError(`${failure}: ${response.status}`, response.status, body)
  }
  // The parser's own words would quote the answer.
  return OAuthTokenResponseSchema.parse(await response.json().catch(() => undefined))
}

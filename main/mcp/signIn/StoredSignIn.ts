import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js'
import type {
  OAuthClientInformationMixed,
  OAuthClientMetadata,
  OAuthTokens,
} from '@modelcontextprotocol/sdk/shared/auth.js'

import { t } from '../../core/i18n'
import { PROGRAM_NAME } from '../../core/program'
import { findStorage, type JsonFileStorage } from './JsonFileStorage'

/** The server wants to know who asks, and only the person can say so. */
export class SignInNeededError extends Error {
  constructor() {
    super(t('mcp.error.sign_in_needed'))
  }
}

/** Addresses at which nobody could be asked. Some servers greet everybody, and want to know only who uses their tools. */
export const openQuestions = new Set<string>()

/** Uses and renews the tokens of an earlier sign-in, and never asks for a new one. */
export class StoredSignIn implements OAuthClientProvider {
  protected readonly storage: JsonFileStorage

  constructor(
    private readonly baseUrl: string,
    readonly redirectUrl = 'http://127.0.0.1',
  ) {
    this.storage = findStorage(baseUrl)
  }

  get clientMetadata(): OAuthClientMetadata {
    return {
      client_name: PROGRAM_NAME,
      redirect_uris: [this.redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    }
  }

  state(): string {
    this.refuse()
  }

  async clientInformation(): Promise<OAuthClientInformationMixed | undefined> {
    const { clientInfo } = await this.storage.read()
    if (!clientInfo) this.refuse()
    return clientInfo
  }

  saveClientInformation(clientInfo: OAuthClientInformationMixed): Promise<void> {
    return this.storage.write({ clientInfo })
  }

  async tokens(): Promise<OAuthTokens | undefined> {
    return (await this.storage.read()).tokens
  }

  saveTokens(tokens: OAuthTokens): Promise<void> {
    return this.storage.write({ tokens })
  }

  redirectToAuthorization(_page: URL): void | Promise<void> {
    this.refuse()
  }

  saveCodeVerifier(_codeVerifier: string): void {
    this.refuse()
  }

  codeVerifier(): string {
    this.refuse()
  }

  async invalidateCredentials(scope: 'all' | 'client' | 'tokens' | 'verifier' | 'discovery'): Promise<void> {
    if (scope === 'all' || scope === 'client') await this.storage.write({ clientInfo: undefined })
    if (scope === 'all' || scope === 'tokens') await this.storage.write({ tokens: undefined })
  }

  private refuse(): never {
    openQuestions.add(this.baseUrl)
    throw new SignInNeededError()
  }
}

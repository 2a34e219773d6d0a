import { z } from 'zod'

import { PROGRAM_NAME, PROGRAM_VERSION } from '../../core/program'
import { providerService } from '../../data/provider/ProviderService'
import { customFetch } from './fetch/customFetch'
import { SignedOutError } from './oauth/errors'

/** Copilot answers editors, and wants to know which one asks. */
export const COPILOT_DEFAULT_HEADERS: Readonly<Record<string, string>> = {
  'Editor-Version': `${PROGRAM_NAME}/${PROGRAM_VERSION}`,
  'Editor-Plugin-Version': `${PROGRAM_NAME}/${PROGRAM_VERSION}`,
  'Copilot-Integration-Id': 'vscode-chat',
}

const TOKEN_URL = 'https://api.github.com/copilot_internal/v2/token'
const RENEW_BEFORE_MS = 60_000

const TokenSchema = z.object({ token: z.string().min(1), expires_at: z.number() })

const signedOut = () =>
  new SignedOutError('Not signed in to GitHub Copilot. Open the provider settings and sign in.', 'copilot')

/** Trades the GitHub sign-in for the short-lived tokens that Copilot takes. */
class CopilotService {
  private current: { githubToken: string; token: string; expiresAt: number } | undefined

  async getToken(headers: Readonly<Record<string, string>>): Promise<{ token: string }> {
    const auth = providerService.getAuthConfig('copilot')
    const githubToken = auth?.type === 'oauth' ? auth.accessToken : undefined
    if (!githubToken) throw signedOut()
    const { current } = this
    if (current?.githubToken === githubToken && Date.now() < current.expiresAt - RENEW_BEFORE_MS)
      return current

    const response = await customFetch(TOKEN_URL, {
      headers: { ...headers, Accept: 'application/json', Authorization: `token ${githubToken}` },
    })
    if (response.status === 401) throw signedOut()
    if (!response.ok)
      throw new Error(`GitHub gave no Copilot token: ${response.status} ${response.statusText}`)
    const { token, expires_at } = TokenSchema.parse(await response.json())
    this.current = { githubToken, token, expiresAt: expires_at * 1000 }
    return { token }
  }
}

export const copilotService = new CopilotService()

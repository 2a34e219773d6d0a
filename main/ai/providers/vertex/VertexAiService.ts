import { getErrorMessage } from '@shared/utils/errorMessage'
import type { JWT } from 'google-auth-library'

import { customFetch } from '../fetch/customFetch'
import { hasBoundaries, requireKey, stripBoundaries, wrapKey } from '../privateKeys'

const REQUIRED_VERTEX_AI_SCOPE = 'https://www.googleapis.com/auth/cloud-platform'

export async function createAuthClient(projectId: string, email: string, key: string): Promise<JWT> {
  const { JWT } = await import('google-auth-library')
  return new JWT({
    email,
    key,
    projectId,
    scopes: [REQUIRED_VERTEX_AI_SCOPE],
    // Left alone it would go its own way to the network, past the user's proxy.
    transporterOptions: { fetchImplementation: customFetch },
  })
}

interface ServiceAccountAccess {
  projectId: string
  serviceAccount?: { privateKey?: string; clientEmail?: string }
}

/** Signs requests to Google for a service account. Its clients renew their tokens themselves, so they are kept. */
export class VertexAiService {
  /** "<project>-<client e-mail>" → client */
  private readonly authClients = new Map<string, JWT>()

  /** A key as people paste it, in the form that Google's library reads. */
  formatPrivateKey(key: unknown): string {
    const text = requireKey(key)
    const content = stripBoundaries(text)
    if (!content) throw new Error('Private key is empty after formatting')
    return hasBoundaries(text) ? text : wrapKey(content)
  }

  async getAuthHeaders(access: ServiceAccountAccess): Promise<Record<string, string>> {
    const { clientEmail, privateKey } = requireAccount(access)
    const cacheKey = toCacheKey(access.projectId, clientEmail)
    let client: JWT
    try {
      client = await this.getClient(access.projectId, clientEmail, () => this.formatPrivateKey(privateKey))
    } catch (error) {
      throw new Error(`Invalid private key format: ${getErrorMessage(error)}`, { cause: error })
    }
    try {
      return Object.fromEntries(await client.getRequestHeaders())
    } catch (error) {
      // A corrected key must take effect with the next call.
      this.authClients.delete(cacheKey)
      throw new Error(`Failed to authenticate with service account: ${getErrorMessage(error)}`, {
        cause: error,
      })
    }
  }

  async getAccessToken(access: ServiceAccountAccess): Promise<string> {
    const { clientEmail, privateKey } = requireAccount(access)
    const key = this.formatPrivateKey(privateKey)
    const client = await this.getClient(access.projectId, clientEmail, () => key)
    return (await client.getAccessToken()).token ?? ''
  }

  clearAuthCache(projectId: string, clientEmail?: string): void {
    if (clientEmail) this.authClients.delete(toCacheKey(projectId, clientEmail))
    else
      for (const key of this.authClients.keys())
        if (key.startsWith(`${projectId}-`)) this.authClients.delete(key)
  }

  clearAllAuthCache(): void {
    this.authClients.clear()
  }

  private async getClient(projectId: string, email: string, getKey: () => string): Promise<JWT> {
    const cacheKey = toCacheKey(projectId, email)
    const known = this.authClients.get(cacheKey)
    if (known) return known
    const client = await createAuthClient(projectId, email, getKey())
    this.authClients.set(cacheKey, client)
    return client
  }
}

export const vertexAiService = new VertexAiService()

const toCacheKey = (projectId: string, clientEmail: string) => `${projectId}-${clientEmail}`

function requireAccount({ serviceAccount }: ServiceAccountAccess) {
  const { privateKey, clientEmail } = serviceAccount ?? {}
  if (!privateKey || !clientEmail) throw new Error('Service account credentials are required')
  return { privateKey, clientEmail }
}

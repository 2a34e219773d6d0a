import type { Provider } from '@shared/data/provider'
import { KnownError } from '@shared/errors/failureKinds'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { loggerService } from '../../../core/logger'
import { providerService } from '../../../data/provider/ProviderService'
import { getBaseUrl } from '../endpoints'
import { normalizeVertexCredentials } from '../privateKeys'
import { defaultAppHeaders, getRequestHeaders, mergeHeaders } from '../requestHeaders'
import { vertexAiService } from './VertexAiService'

const logger = loggerService.withContext('VertexModelList')

const SERVICE_DOMAIN = 'aiplatform.googleapis.com'
const RESOURCE_PATH = /\/v1(?:beta1)?\/projects\/[^/]+\/locations\/[^/]+$/

/** Where the models of a location are listed. A gateway or proxy that the user set up stays in use. */
function getVertexServiceEndpoint(provider: Provider, location: string): string {
  const baseUrl = getBaseUrl(provider).replace(/\/$/, '')
  if (!baseUrl || baseUrl.endsWith(SERVICE_DOMAIN))
    return `https://${location === 'global' ? '' : `${location}-`}${SERVICE_DOMAIN}`
  return RESOURCE_PATH.test(baseUrl)
    ? baseUrl.replace(RESOURCE_PATH, '')
    : baseUrl.replace(/\/v1(?:beta1)?$/, '')
}

/** Nothing when the provider's account can't list, unless that shall be an error. */
export async function createVertexModelListRequest(
  provider: Provider,
  { throwOnError = false }: { throwOnError?: boolean } = {},
): Promise<{ baseUrl: string; headers: Record<string, string> } | undefined> {
  const skip = (reason: string, context: object) => {
    if (throwOnError)
      throw new KnownError('vertex_account_missing', `Vertex AI model listing failed: ${reason}`)
    logger.warn(`Vertex AI model listing skipped — ${reason}`, context)
    return undefined
  }
  const providerId = provider.id
  const auth = providerService.getAuthConfig(providerId)
  if (auth?.type !== 'iam-gcp')
    return skip('provider is not configured with iam-gcp auth', { providerId, authType: auth?.type })

  const { project, location, credentials } = auth
  const serviceAccount = normalizeVertexCredentials(credentials)
  const missing = Object.entries({
    project,
    location,
    privateKey: undefined,
    clientEmail: undefined,
    ...serviceAccount,
  })
    .filter(([, value]) => !value)
    .map(([name]) => name)
  if (missing.length) return skip('missing required service-account fields', { providerId, missing })

  try {
    const authHeaders = await vertexAiService.getAuthHeaders({ projectId: project, serviceAccount })
    return {
      baseUrl: getVertexServiceEndpoint(provider, location),
      headers: getRequestHeaders(provider, mergeHeaders(defaultAppHeaders(), authHeaders)),
    }
  } catch (error) {
    if (throwOnError) throw error
    logger.warn('Vertex AI model listing skipped — authentication failed', {
      providerId,
      error: getErrorMessage(error),
    })
    return undefined
  }
}

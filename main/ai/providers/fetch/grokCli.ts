import type { FetchFunction } from '@ai-sdk/provider-utils'
import { GROK_CLI_PROVIDER_ID } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'

import { findServiceSetting } from '../../../core/serviceSettings'
import { customFetch } from './customFetch'
import { parseJsonBody } from './jsonBody'
import { isInstruction, textOfItem } from './responsesInput'
import { authenticatedFetch } from './signIn'

type JsonObject = Record<string, unknown>

/** The xAI sign-in serves a Responses API that knows no system messages and no reasoning options. */
export const buildGrokCliFetch = (): FetchFunction => (input, init) => {
  const request = parseJsonBody(init?.body)
  const modelId = typeof request?.['model'] === 'string' ? request['model'] : ''
  const body = request ? JSON.stringify(rewriteGrokCliResponsesBody(request)) : init?.body
  return authenticatedFetch(
    GROK_CLI_PROVIDER_ID,
    ({ accessToken }) => ({
      input,
      init: { ...init, headers: buildGrokCliRequestHeaders(init?.headers, { accessToken, modelId }), body },
    }),
    customFetch,
    { notSignedInMessage: 'Not signed in to Grok CLI. Open the provider settings and sign in again.' },
  )
}

const GROK_CLIENT_VERSION = '0.1.0'

function buildGrokCliRequestHeaders(
  given: HeadersInit | undefined,
  { accessToken, modelId }: { accessToken: string; modelId: string },
): Headers {
  const headers = new Headers(given)
  headers.set('Authorization', `Bearer ${accessToken}`)
  headers.set('x-grok-client-identifier', 'zentri-studio')
  headers.set('x-grok-client-version', findServiceSetting('GROK_CLIENT_VERSION') ?? GROK_CLIENT_VERSION)
  headers.set('x-xai-token-auth', 'xai-grok-cli')
  const model = normalizeGrokModelId(modelId)
  if (model) headers.set('x-grok-model-override', model)
  return headers
}

/** "xai/Grok-4" → "grok-4"; nothing for other makers' models. */
const normalizeGrokModelId = (modelId: string) => /(?:^|\/)(grok-[^/]+)$/.exec(modelId.toLowerCase())?.[1]

export function rewriteGrokCliResponsesBody(body: JsonObject): JsonObject {
  const {
    reasoning: _reasoning,
    prompt_cache_retention: _retention,
    response_format,
    include,
    ...request
  } = body
  if (Array.isArray(request['input'])) {
    const { input, instructions } = moveInstructions(request['input'], request['instructions'])
    Object.assign(request, { input }, instructions && { instructions })
  }
  if (response_format !== undefined)
    Object.assign(
      request,
      request['text'] === undefined ? { text: { format: response_format } } : { response_format },
    )
  if (Array.isArray(include)) {
    const kept = include.filter((entry) => entry !== 'reasoning.encrypted_content')
    if (kept.length) request['include'] = kept
  } else if (include !== undefined) request['include'] = include
  return request
}

/** System messages become instructions; what the service can't read goes. */
function moveInstructions(items: unknown[], existing: unknown): { input: unknown[]; instructions?: string } {
  const texts: string[] = []
  const input = items.filter((item) => {
    if (!isRecord(item)) return true
    if (item['type'] === 'reasoning' || item['content'] === '') return false
    if (!isInstruction(item)) return true
    const text = textOfItem(item).trim()
    if (text) texts.push(text)
    return false
  })
  if (!texts.length) return { input }
  if (typeof existing === 'string' && existing) texts.unshift(existing)
  return { input, instructions: texts.join('\n\n') }
}

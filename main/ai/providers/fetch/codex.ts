import type { FetchFunction } from '@ai-sdk/provider-utils'
import { OPENAI_CODEX_PROVIDER_ID } from '@shared/data/provider'

import { customFetch } from './customFetch'
import { changeJsonBody } from './jsonBody'
import { authenticatedFetch, type Credentials } from './signIn'

/** The OpenAI sign-in serves the Responses API in a reduced form. */
export const buildCodexFetch = (): FetchFunction => (input, init) =>
  authenticatedFetch(
    OPENAI_CODEX_PROVIDER_ID,
    (credentials) => ({
      input,
      init: {
        ...init,
        headers: buildCodexRequestHeaders(init?.headers, credentials),
        body: coerceCodexRequestBody(init?.body),
      },
    }),
    customFetch,
    {
      notSignedInMessage: 'Not signed in to OpenAI Codex. Open the provider settings and sign in again.',
    },
  )

function buildCodexRequestHeaders(
  given: HeadersInit | undefined,
  { accessToken, accountId }: Credentials,
): Headers {
  const headers = new Headers(given)
  headers.set('Authorization', `Bearer ${accessToken}`)
  if (accountId) headers.set('chatgpt-account-id', accountId)
  headers.set('OpenAI-Beta', 'responses=experimental')
  headers.set('originator', 'zentri-studio')
  return headers
}

const CODEX_REASONING_INCLUDE = 'reasoning.encrypted_content'

/** Nothing is stored there, so the reasoning has to come along to be sent back with the next turn. */
export const coerceCodexRequestBody = (body: RequestInit['body']): RequestInit['body'] =>
  changeJsonBody(body, ({ max_output_tokens: _limit, include, ...request }) => ({
    ...request,
    store: false,
    include: [...new Set([...(Array.isArray(include) ? include : []), CODEX_REASONING_INCLUDE])],
  }))

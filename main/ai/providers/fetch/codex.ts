import type { FetchFunction } from '@ai-sdk/provider-utils'
import { OPENAI_CODEX_PROVIDER_ID } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { customFetch } from './customFetch'
import { dataOf } from './eventStream'
import { changeJsonBody, parseJsonBody } from './jsonBody'
import { isInstruction, textOfItem } from './responsesInput'
import { authenticatedFetch, type Credentials } from './signIn'

/** The OpenAI sign-in serves the Responses API in a reduced form. */
export const buildCodexFetch = (): FetchFunction => async (input, init) => {
  const isStreamed = parseJsonBody(init?.body)?.['stream'] === true
  const response = await authenticatedFetch(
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
  return isStreamed || !response.ok ? response : gatherAnswer(response)
}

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

/**
 * Nothing is stored there, so the reasoning has to come along to be sent back with the next turn. It refuses requests
 * without instructions, and those that want the answer in one piece.
 */
export const coerceCodexRequestBody = (body: RequestInit['body']): RequestInit['body'] =>
  changeJsonBody(body, ({ max_output_tokens: _limit, include, instructions, input, ...request }) => {
    const items: unknown[] = Array.isArray(input) ? input : []
    const start = items.findIndex((item) => !isInstruction(item))
    const leading = items.slice(0, Math.max(0, start)).filter(isInstruction)
    const texts = [instructions, ...leading.map(textOfItem)].filter(
      (text) => typeof text === 'string' && text.trim(),
    )
    return {
      ...request,
      input: leading.length > 0 ? items.slice(start) : input,
      instructions: texts.join('\n\n') || USUAL_INSTRUCTIONS,
      store: false,
      stream: true,
      include: [...new Set([...(Array.isArray(include) ? include : []), CODEX_REASONING_INCLUDE])],
    }
  })

const USUAL_INSTRUCTIONS = 'You are a helpful assistant.'

/** For callers who want the answer in one piece: the response that stands at the end of the stream. */
async function gatherAnswer(response: Response): Promise<Response> {
  const items: unknown[] = []
  for (const event of (await response.text()).split(/\r?\n\r?\n/)) {
    const data = parseJSON(dataOf(event) ?? '')
    if (!isRecord(data)) continue
    if (data['type'] === 'error') return Response.json({ error: data }, { status: 500 })
    if (data['type'] === 'response.output_item.done') items.push(data['item'])
    if (!/^response\.(?:completed|incomplete|failed)$/.test(String(data['type']))) continue
    const answer = data['response']
    if (!isRecord(answer)) continue
    // Some answers name their parts only on the way.
    const { output } = answer
    return Response.json({ ...answer, output: Array.isArray(output) && output.length > 0 ? output : items })
  }
  const message = 'The answer broke off before it was complete'
  return Response.json({ error: { message, type: 'server_error', code: null, param: null } }, { status: 502 })
}

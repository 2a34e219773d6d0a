import { APICallError } from '@ai-sdk/provider'
import type { FetchFunction } from '@ai-sdk/provider-utils'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { tidyCounts } from './eventStream'
import { putThoughtsOfAnswerApart } from './thoughtTags'

/** Some services say "200 OK" and then, in one piece, what went wrong. The user should read that. */

const MAX_MESSAGE = 1000
/** What is longer holds pictures or vectors. */
const MAX_REFUSAL = 20_000

/** For answers over chat completions, which have "choices" or are none. */
export async function refuseFailure(response: Response): Promise<Response> {
  if (!response.ok || !response.headers.get('content-type')?.includes('application/json')) return response
  const text = await response.text()
  const answer = parseJSON(text)
  if (isRecord(answer) && !answer['choices'])
    throw new Error(findReason(answer) ?? text.slice(0, MAX_MESSAGE))
  const hasTags = isRecord(answer) && text.includes('<think>')
  return new Response(tidyCounts(hasTags ? JSON.stringify(putThoughtsOfAnswerApart(answer)) : text), response)
}

/** For calls that are answered in one piece of JSON: pictures, embeddings, rankings, lists of models. */
export function refuseFailures(ask: FetchFunction = fetch): FetchFunction {
  const known = refusing.get(ask)
  if (known) return known
  const refuse: FetchFunction = async (input, init) => {
    const response = await ask(input, init)
    if (!response.ok || !/^$|json|text\/(?!event-stream)/.test(response.headers.get('content-type') ?? ''))
      return response
    const text = await response.text()
    const reason = text.length > MAX_REFUSAL ? undefined : findRefusal(text)
    if (reason !== undefined) throw new Error(reason.slice(0, MAX_MESSAGE))
    return new Response(tidyCounts(text) || null, response)
  }
  refusing.set(ask, refuse)
  return refuse
}

/** Providers are kept by their settings, in which functions count by identity. */
const refusing = new WeakMap<FetchFunction, FetchFunction>()

function findRefusal(text: string): string | undefined {
  const answer = parseJSON(text)
  // The beginning of an answer tells nobody anything.
  if (answer === undefined) return /^\s*(?:[[{]|$)/.test(text) ? undefined : text.trim()
  if (typeof answer === 'string') return answer || undefined
  return isRecord(answer) && !hasContent(answer) ? findReason(answer) : undefined
}

/** What may stand beside the reason. */
const ABOUT_REFUSAL =
  /^(?:errors?|message|msg|detail|code|type|param|status|success|object|usage|created|timestamp|(?:request|trace)_?id)$/i

/** An answer that goes with a word such as "success", or the state of a task, which may have failed. */
const hasContent = ({ error, ...others }: Record<string, unknown>): boolean =>
  Object.entries(others).some(([name, member]) => {
    if (ABOUT_REFUSAL.test(name) || member === null) return false
    // Some fill in the other members all the same: {"data": [], "error": …}.
    return (
      !error || (typeof member === 'object' ? Object.keys(member!).length > 0 : /status|task/i.test(name))
    )
  }) ||
  (typeof others['status'] === 'string' && 'id' in others)

/** Of a refusal in a form that the SDK doesn't know, its error has the name of the status alone. */
export function tellReason<Thrown>(error: Thrown): Thrown {
  if (APICallError.isInstance(error) && error.data === undefined && error.statusCode) {
    error.message = findReason(parseJSON(error.responseBody ?? '')) ?? error.message
  }
  return error
}

/** The words of a service about its failure, wherever it puts them. */
export function findReason(said: unknown): string | undefined {
  if (typeof said === 'string') return said.trim() || undefined
  if (Array.isArray(said)) return findReason(said[0])
  if (!isRecord(said)) return undefined
  const { error, errors, message, msg, detail } = said
  const places =
    typeof error === 'string' ? [message, msg, detail, error] : [error, message, msg, detail, errors]
  for (const place of places) {
    const reason = findReason(place)
    if (reason) return reason
  }
  return undefined
}

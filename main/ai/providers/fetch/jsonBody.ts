import type { FetchFunction } from '@ai-sdk/provider-utils'
import { isRecord } from '@shared/utils/isRecord'

type Body = RequestInit['body']
type JsonObject = Record<string, unknown>

/** Changes a request's JSON. Anything else, and whatever `change` answers nothing for, goes out as it is. */
export function changeJsonBody(body: Body, change: (request: JsonObject) => JsonObject | undefined): Body {
  const request = parseJsonBody(body)
  const changed = request && change(request)
  return changed ? JSON.stringify(changed) : body
}

export function parseJsonBody(body: Body): JsonObject | undefined {
  if (typeof body !== 'string') return undefined
  try {
    const value: unknown = JSON.parse(body)
    return isRecord(value) ? value : undefined
  } catch {
    // Not ours to judge: the service will say what is wrong with it.
    return undefined
  }
}

export const withBody =
  (send: FetchFunction, change: (body: Body) => Body): FetchFunction =>
  (input, init) =>
    send(input, { ...init, body: change(init?.body) })

import type { FetchFunction } from '@ai-sdk/provider-utils'

import { redactHeaders } from '@shared/ai/redact'
import { hideInAddresses } from '@shared/utils/addressSecrets'
import { toError } from '@shared/utils/errorMessage'

import { hideKeys } from '../core/hideKeys'
import type { ProviderSettings } from '../providers/providerSettings'
import { getActiveSpan, type Span, startSpan } from './spans'

/** How much of a body is recorded, in letters. */
export const MAX_BODY_BYTES = 512 * 1024

type FetchInput = Parameters<FetchFunction>[0]

export interface TracedModel {
  topicId?: string
  modelName?: string
  /** The span of the turn, for requests that begin outside of it. */
  parent?: Span
}

/** Records each request to a provider with its answer, as the service sees them but for the keys. */
export const createHttpTraceFetch =
  (ask: FetchFunction, { topicId, modelName, parent }: TracedModel, settings: ProviderSettings = {}) =>
  async (input: FetchInput, init?: RequestInit): Promise<Response> => {
    const url = hideInAddresses(normalizeUrl(input))
    const method = normalizeMethod(input, init)
    const span = startSpan(`${method} ${URL.parse(url)?.pathname ?? url}`, {
      topicId,
      modelName,
      kind: 'CLIENT',
      ...parentOf(parent),
    })
    if (!span.isRecording()) return ask(input, init)
    const record = (attributes: Record<string, unknown>) => span.setAttributes(hideKeys(attributes, settings))
    record({
      'http.method': method,
      'http.url': url,
      'http.request.headers': headersOf(init?.headers ?? (input instanceof Request ? input.headers : {})),
      inputs: describeBody(init?.body),
    })
    try {
      const response = await ask(input, init)
      record({
        'http.status': response.status,
        'http.statusText': response.statusText,
        'http.response.headers': headersOf(response.headers),
      })
      const end = (body: string, error?: unknown) => {
        record({ outputs: body })
        if (error !== undefined) span.recordException(toError(error))
        span.end(response.ok && error === undefined ? 'OK' : 'ERROR')
      }
      return listenTo(response, end)
    } catch (error) {
      const failure = hideKeys(toError(error), settings)
      span.recordException(failure)
      span.end('ERROR', failure.message)
      throw error
    }
  }

/** The model's own span is nearer, where the request runs in it. */
const parentOf = (parent: Span | undefined) =>
  getActiveSpan() || !parent ? {} : { parent: parent.spanContext() }

/** The caller reads as ever, at its own pace; what it has read is recorded. */
function listenTo(response: Response, end: (body: string, error?: unknown) => void): Response {
  if (!response.body) {
    end('')
    return response
  }
  const decoder = new TextDecoder()
  const reader = response.body.getReader()
  let text = ''
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          const { done, value } = await reader.read()
          if (done) {
            end(text)
            return controller.close()
          }
          if (text.length < MAX_BODY_BYTES) {
            text = (text + decoder.decode(value, { stream: true })).slice(0, MAX_BODY_BYTES)
          }
          controller.enqueue(value)
        } catch (error) {
          end(text, error)
          controller.error(error)
        }
      },
      cancel(reason) {
        end(text)
        return reader.cancel(reason)
      },
    },
    { highWaterMark: 0 },
  )
  const { status, statusText, headers } = response
  return new Response(body, { status, statusText, headers })
}

const normalizeUrl = (input: FetchInput): string => (input instanceof Request ? input.url : String(input))

const normalizeMethod = (input: FetchInput, init?: RequestInit): string =>
  (init?.method ?? (input instanceof Request ? input.method : 'GET')).toUpperCase()

const headersOf = (headers: HeadersInit) => redactHeaders(Object.fromEntries(new Headers(headers)))

function describeBody(body: BodyInit | null | undefined): string | undefined {
  if (typeof body === 'string') return body.slice(0, MAX_BODY_BYTES)
  return body ? `(${body.constructor.name})` : undefined
}

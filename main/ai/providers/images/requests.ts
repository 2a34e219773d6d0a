import { type FetchFunction, loadApiKey } from '@ai-sdk/provider-utils'
import { isRecord } from '@shared/utils/isRecord'

import type { ProviderSettings } from '../providerSettings'

/** The service refuses a request. */
export class ServiceError extends Error {
  override readonly name: string = 'ServiceError'

  constructor(
    message: string,
    readonly statusCode: number,
  ) {
    super(message)
  }
}

const MAX_MESSAGE = 300

/** What the service itself says about its refusal. */
export async function readErrorMessage(
  response: Response,
  fallback = `HTTP ${response.status}`,
): Promise<string> {
  const text = await response.text().catch(() => '')
  try {
    const body: unknown = JSON.parse(text)
    const { error, message } = isRecord(body) ? body : {}
    const candidates = [isRecord(error) ? error['message'] : undefined, message]
    return candidates.find((value): value is string => typeof value === 'string' && value !== '') ?? fallback
  } catch {
    return text.slice(0, MAX_MESSAGE) || fallback
  }
}

export interface ServiceRequest {
  method?: 'GET' | 'POST'
  headers?: Record<string, string>
  /** Sent as JSON, or as it is when it is a form. */
  body?: Record<string, unknown> | FormData
  signal?: AbortSignal
  fetch?: FetchFunction
}

/** Asks a service in JSON and fails with its own words. */
export async function askService(url: string, request: ServiceRequest): Promise<Record<string, unknown>> {
  const { headers, body, signal, method = body ? 'POST' : 'GET', fetch: ask = fetch } = request
  const isForm = body instanceof FormData
  const response = await ask(url, {
    method,
    headers: { ...(body && !isForm && { 'Content-Type': 'application/json' }), ...headers },
    ...(body && { body: isForm ? body : JSON.stringify(body) }),
    signal,
  })
  if (!response.ok) throw new ServiceError(await readErrorMessage(response), response.status)
  const answer: unknown = await response.json()
  return isRecord(answer) ? answer : {}
}

export interface ServiceKey {
  /** Holds the key where the settings have none. */
  variable: string
  service: string
}

type Credentials = Pick<ProviderSettings, 'apiKey' | 'headers'>

/** Empty where the user has configured another way to sign in. */
export function readKey({ apiKey, headers = {} }: Credentials, { variable, service }: ServiceKey): string {
  if (!apiKey && Object.keys(headers).some((name) => name.toLowerCase() === 'authorization')) return ''
  return loadApiKey({
    apiKey: apiKey || undefined,
    environmentVariableName: variable,
    description: service,
  })
}

/** What the user has configured wins over the key. */
export function authorize(credentials: Credentials, service: ServiceKey): Record<string, string> {
  const key = readKey(credentials, service)
  return { ...(key && { Authorization: `Bearer ${key}` }), ...credentials.headers }
}

import { KnownError } from '@shared/errors/failureKinds'
import { hideSecrets } from '@shared/utils/hideSecrets'
import { z } from 'zod'

import { regionService } from '../../services/network/regionService'
import { fetchFromService } from '../../services/network/serviceFetch'
import { SERVICE_REQUEST_HEADERS } from '../requestHeaders'
import type { LookupCall } from './types'
import { WebSearchConfigError } from './WebSearchConfigError'

const MAX_HTTP_ERROR_TEXT_LENGTH = 500
/** Some read the pages that they find before they answer. */
const PATIENCE_MS = 60_000

interface ServiceRequest<Schema extends z.ZodType> {
  /** Added to the API host, which may have a path of its own. */
  path: string
  headers?: Record<string, string>
  /** Sent as JSON; without one it is a GET. */
  body?: object
  schema: Schema
  /** How errors begin: "Exa search failed". */
  failure: string
  operation?: string
}

/** One request to a search service; what it says against it stands in the error. */
export async function askService<Schema extends z.ZodType>(
  call: LookupCall,
  { path, headers, body, schema, failure, operation = 'search' }: ServiceRequest<Schema>,
): Promise<z.output<Schema>> {
  const url = resolveApiUrl(await findNearestHost(resolveProviderApiHost(call)), path)
  // No key travels with a GET, and a login is no business of another host for `fetch` either.
  const ask = body ? fetchFromService : fetch
  const patience = AbortSignal.timeout(PATIENCE_MS)
  const response = await ask(url, {
    method: body ? 'POST' : 'GET',
    headers: { ...SERVICE_REQUEST_HEADERS, 'Content-Type': 'application/json', ...headers },
    body: body && JSON.stringify(body),
    signal: call.signal ? AbortSignal.any([call.signal, patience]) : patience,
  }).catch((error: unknown) => {
    call.signal?.throwIfAborted()
    throw new Error(`${failure}: ${describeNetworkError(url, error)}`, { cause: error })
  })
  const text = await response.text()
  if (!response.ok) throw new KnownError('service', describeHttpError(failure, response.status, text.trim()))
  const asked = `${call.provider.id} ${operation}`
  return readJson(text, schema, asked, url)
}

/** Services that have hosts of their own for China, by their usual ones. */
const HOSTS_IN_CHINA: Partial<Record<string, string>> = {
  'https://r.jina.ai': 'https://r.jinaai.cn',
  'https://s.jina.ai': 'https://s.jinaai.cn',
}

async function findNearestHost(apiHost: string): Promise<string> {
  const inChina = HOSTS_IN_CHINA[apiHost.replace(/\/$/, '')]
  return inChina && (await regionService.isInChina()) ? inChina : apiHost
}

/** Without a path of its own the host is the whole address. */
function resolveApiUrl(apiHost: string, path: string): string {
  return path ? new URL(path.replace(/^\//, ''), `${apiHost.replace(/\/$/, '')}/`).href : apiHost
}

export function resolveProviderApiHost({ provider, capability }: LookupCall): string {
  const apiHost = provider.capabilities.find(({ feature }) => feature === capability)?.apiHost?.trim()
  if (!apiHost) throw new WebSearchConfigError('api_host_missing', capability, provider.id)
  if (/^https?:$/.test(URL.parse(apiHost)?.protocol ?? '')) return apiHost
  throw new WebSearchConfigError('api_host_invalid', capability, provider.id)
}

/** With a cause the error itself only says that the fetch has failed. */
function describeNetworkError(url: string, error: unknown): string {
  const { message, cause } = error as Error & { cause?: { code?: string; message?: string } }
  if (!cause) return message
  return `${new URL(url).host} can't be reached (${cause.code ?? cause.message ?? message})`
}

function describeHttpError(failure: string, status: number, text: string): string {
  // Services repeat the key that they refuse, and the conversation keeps what its tools have said.
  const shown = hideSecrets(text)
  const cut = shown.slice(0, MAX_HTTP_ERROR_TEXT_LENGTH)
  const rest = cut.length < shown.length ? '... [truncated]' : ''
  return `${failure}: HTTP ${status} ${cut}${rest}`.trim()
}

function readJson<Schema extends z.ZodType>(
  text: string,
  schema: Schema,
  asked: string,
  url: string,
): z.output<Schema> {
  let json: unknown
  try {
    json = JSON.parse(text)
  } catch (cause) {
    throw new Error(`${asked} returned invalid JSON from ${url}`, { cause })
  }
  const read = schema.safeParse(json)
  if (read.success) return read.data
  const reason = z.prettifyError(read.error)
  throw new Error(`${asked} response validation failed for ${url}: ${reason}`, { cause: read.error })
}

import { setTimeout as delay } from 'node:timers/promises'

import { KnownError } from '@shared/errors/failureKinds'
import { parseJSON } from '@shared/utils/parseJson'

import { fetchFromService } from '../../services/network/serviceFetch'

const LONGEST_WAIT_MS = 60_000
/** Services that are asked too often say when to come back. */
const MOST_TRIES = 4

export interface ServiceRequest {
  method?: 'POST' | 'PUT' | 'PATCH'
  headers?: Record<string, string>
  body?: object
}

interface ServiceAnswer {
  status: number
  isOk: boolean
  /** Undefined where a refusal is no JSON. */
  data: unknown
}

/** Sends JSON to a service that the user has named in the settings; it may run on this computer. */
export async function askNoteService(
  url: string,
  { method = 'POST', headers, body }: ServiceRequest = {},
): Promise<ServiceAnswer> {
  for (let tries = 1; ; tries += 1) {
    const response = await fetchFromService(url, {
      method,
      headers: { 'Content-Type': 'application/json', ...headers },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(LONGEST_WAIT_MS),
    })
    const text = await response.text()
    if (response.status === 429 && tries < MOST_TRIES) {
      await delay(1000 * Math.min(Number(response.headers.get('retry-after')) || tries, 30))
      continue
    }
    const data = parseJSON(text)
    // A network that wants a sign-in first, or another program at this address: nothing has arrived.
    if (response.ok && data === undefined)
      throw new KnownError('web_page', `${new URL(url).host} answered with a web page`)
    return { status: response.status, isOk: response.ok, data }
  }
}

import { createHmac } from 'node:crypto'

import type { FetchFunction } from '@ai-sdk/provider-utils'

import { readServiceSetting } from '../../../core/serviceSettings'
import { customFetch } from './customFetch'

const CLIENT_ID = 'zentri-studio'

interface SignedRequest {
  method: string
  path: string
  query?: string
  /** As text, or the JSON that is sent. */
  body?: string | object
}

export class SignatureClient {
  constructor(
    private readonly clientId = CLIENT_ID,
    private readonly clientSecret = readServiceSetting('ZENTRIAI_CLIENT_SECRET', 'ZentriAI'),
  ) {}

  generateSignature({ method, path, query = '', body = '' }: SignedRequest): Record<string, string> {
    const timestamp = String(Math.floor(Date.now() / 1000))
    const text = typeof body === 'string' ? body : JSON.stringify(body)
    const signed = [method.toUpperCase(), path, query, this.clientId, timestamp, text].join('\n')
    return {
      'X-Client-ID': this.clientId,
      'X-Timestamp': timestamp,
      'X-Signature': createHmac('sha256', this.clientSecret).update(signed).digest('hex'),
    }
  }
}

let signatureClient: SignatureClient | undefined
export const generateSignature = (request: SignedRequest): Record<string, string> =>
  (signatureClient ??= new SignatureClient()).generateSignature(request)

/** The service checks every request against its body; it takes the path of the chat whatever the real one is. */
export const zentriAiFetch: FetchFunction = async (input, init) => {
  const body = typeof init?.body === 'string' ? (JSON.parse(init.body) as object) : undefined
  const headers = new Headers(init?.headers)
  const signature = generateSignature({ method: 'POST', path: '/chat/completions', body })
  for (const [name, value] of Object.entries(signature)) headers.set(name, value)
  return customFetch(input, { ...init, headers })
}

import { setTimeout as delay } from 'node:timers/promises'

import { z } from 'zod'

import { customFetch } from '../fetch/customFetch'
import { OAuthHttpError, OAuthServiceError } from './errors'
import { type OAuthTokenData, OAuthTokenResponseSchema } from './PkceOAuthClient'

export interface DeviceCodeConfig {
  clientId: string
  deviceUrl: string
  tokenUrl: string
  scope: string
}

const DeviceCodeSchema = z.object({
  device_code: z.string().min(1),
  user_code: z.string().min(1),
  verification_uri: z.url({ protocol: /^https?$/ }),
  /** Seconds between two questions. */
  interval: z.number().default(5),
})

/** For services that never come back to a program: people type a short code on their page (RFC 8628). */
export class DeviceCodeTransport {
  private end: AbortController | undefined

  constructor(private readonly config: DeviceCodeConfig) {}

  tryAcquire(): boolean {
    if (this.end) return false
    this.end = new AbortController()
    return true
  }

  /** Null when the transport was closed before the person had agreed. */
  async waitForTokens(
    timeout: AbortSignal,
    showCode: (userCode: string, page: string) => Promise<unknown>,
  ): Promise<OAuthTokenData | null> {
    const { clientId, deviceUrl, tokenUrl, scope } = this.config
    const closed = this.end!.signal
    const signal = AbortSignal.any([timeout, closed])
    try {
      const answer = await ask(deviceUrl, { client_id: clientId, scope }, signal)
      const { device_code, user_code, verification_uri, interval } = DeviceCodeSchema.parse(answer)
      await showCode(user_code, verification_uri)
      const grant_type = 'urn:ietf:params:oauth:grant-type:device_code'
      for (let pause = interval; ;) {
        await delay(pause * 1000, undefined, { signal })
        const result = await ask(tokenUrl, { client_id: clientId, device_code, grant_type }, signal)
        const { error } = ErrorSchema.parse(result)
        if (!error) return OAuthTokenResponseSchema.parse(result)
        if (error === 'slow_down') pause += 5
        else if (error !== 'authorization_pending')
          throw new OAuthServiceError(`OAuth provider returned error: ${error}`)
      }
    } catch (error) {
      if (closed.aborted) return null
      throw timeout.aborted ? new OAuthServiceError('Sign-in timed out') : error
    }
  }

  close(): void {
    this.end?.abort()
    this.end = undefined
  }
}

const ErrorSchema = z.object({ error: z.string().optional() })

/** While people haven't agreed, some services call that an error and others don't. */
async function ask(url: string, values: Record<string, string>, signal: AbortSignal): Promise<unknown> {
  const response = await customFetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
    body: new URLSearchParams(values).toString(),
    signal,
  })
  const answer: unknown = await response.json().catch(() => undefined)
  if (response.ok || ErrorSchema.safeParse(answer).data?.error) return answer
  throw new OAuthHttpError(`Failed to sign in: ${response.status}`, response.status, '')
}

import type { FeishuDomainSchema } from '@shared/data/channel'
import { delay } from '@shared/utils/delay'
import { isRecord } from '@shared/utils/isRecord'
import type { z } from 'zod'

import type { ChannelLogger } from '../../ChannelAdapter'
import { platformFetch } from '../../platformFetch'
import { hostOf } from '../../platformHosts'

export type FeishuDomain = z.infer<typeof FeishuDomainSchema>

const BASE_URLS = { feishu: 'FEISHU_ACCOUNTS_URL', lark: 'LARK_ACCOUNTS_URL' } as const
const SLOWER_BY_MS = 5000
/** The person has the code on their phone already, and nobody wants another one for a short gap in the network. */
const PATIENCE_MS = 60_000

interface Registration {
  deviceCode: string
  /** The person scans it and confirms there. */
  verificationUri: string
  /** Seconds. */
  interval: number
  expiresIn: number
}

/** Each ends the registration for good: another code is needed. */
export class RegistrationError extends Error {
  constructor(
    message: string,
    readonly status: 'expired' | 'error',
  ) {
    super(message)
  }
}

/** Asks for an app of the person's own, which becomes the bot. */
export async function registrationBegin(
  domain: FeishuDomain,
  { signal, log }: { signal?: AbortSignal; log: ChannelLogger },
): Promise<Registration> {
  const supported = await postRegistration(domain, { action: 'init' }, signal)
  log.info('Feishu registration init response', { supported })
  const answer = await postRegistration(
    domain,
    {
      action: 'begin',
      archetype: 'PersonalAgent',
      auth_method: 'client_secret',
      request_user_info: 'open_id',
    },
    signal,
  )
  const { device_code, verification_uri_complete, interval, expires_in, error } = answer
  if (typeof device_code !== 'string' || typeof verification_uri_complete !== 'string') {
    throw new Error(`Feishu registration begin failed: ${JSON.stringify(error) ?? 'no code was given'}`)
  }
  return {
    deviceCode: device_code,
    verificationUri: verification_uri_complete,
    interval: Number(interval ?? 5),
    expiresIn: Number(expires_in ?? 600),
  }
}

/** Resolves with the new app's keys once the person has confirmed. */
export async function registrationPoll(
  domain: FeishuDomain,
  { deviceCode, interval, expiresIn }: Omit<Registration, 'verificationUri'>,
  signal?: AbortSignal,
): Promise<{ appId: string; appSecret: string; domain: FeishuDomain }> {
  const deadline = Date.now() + expiresIn * 1000
  let pause = interval * 1000
  while (Date.now() < deadline) {
    await delay(pause, signal)
    const question = { action: 'poll', device_code: deviceCode }
    const answer = await postRegistration(domain, question, signal, PATIENCE_MS)
    const { client_id: appId, client_secret: appSecret, user_info, error } = answer
    // Their company is at home on the other service, which alone gives them the app.
    if (isRecord(user_info) && user_info['tenant_brand'] === 'lark') domain = 'lark'
    if (typeof appId === 'string' && appId && typeof appSecret === 'string' && appSecret) {
      return { appId, appSecret, domain }
    }
    switch (error) {
      case 'slow_down':
        pause += SLOWER_BY_MS
        break
      case 'access_denied':
        throw new RegistrationError('User denied the Feishu app registration', 'error')
      case 'expired_token':
        throw new RegistrationError('Feishu app registration QR code expired', 'expired')
      case 'authorization_pending':
      case undefined:
      case '':
        break
      default:
        throw new RegistrationError(`Feishu registration poll error: ${JSON.stringify(error)}`, 'error')
    }
  }
  throw new RegistrationError('Feishu app registration timed out', 'expired')
}

/** Only what the answer says counts, not its status. */
async function postRegistration(
  domain: FeishuDomain,
  parameters: Record<string, string>,
  signal?: AbortSignal,
  patienceMs?: number,
) {
  const url = `${hostOf(BASE_URLS[domain])}/oauth/v1/app/registration`
  const { body } = await platformFetch(url, {
    method: 'POST',
    body: new URLSearchParams(parameters),
    signal,
    patienceMs,
  })
  return body
}

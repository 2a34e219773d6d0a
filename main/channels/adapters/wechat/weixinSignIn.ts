import { delay } from '@shared/utils/delay'

import type { ChannelEvents, ChannelLogger } from '../../ChannelAdapter'
import { RefusedError } from '../../keepConnected'
import { timing } from '../../timing'
import { WeixinApi } from './weixinApi'
import type { WeixinLogin } from './weixinRecords'

const MAX_QR_CODES = 3
/** The person has the code on their phone already, and nobody wants another one for a short gap in the network. */
const PATIENCE_MS = 60_000

/** Shows codes until somebody has scanned one and confirmed. */
export async function signInByCode(
  signal: AbortSignal,
  { show, log }: { show(event: ChannelEvents['qr']): void; log: ChannelLogger },
): Promise<WeixinLogin> {
  const api = new WeixinApi()
  const options = { signal, patienceMs: PATIENCE_MS }
  for (let attempt = 1; attempt <= MAX_QR_CODES; attempt += 1) {
    // The person waits for it: they hear at once why there is none.
    const { qrcode, qrcode_img_content: url } = await api.fetchQrCode({ signal })
    show({ status: 'pending', url })
    log.info(`QR code generated, waiting for scan (${attempt} of ${MAX_QR_CODES})`)
    let last = 'wait'
    while (last !== 'expired') {
      const { status, ...answer } = await api.pollQrStatus(qrcode, options)
      if (status === 'confirmed') {
        const { bot_token: token, ilink_bot_id: accountId, ilink_user_id: userId, baseurl } = answer
        if (!token || !accountId || !userId) {
          throw new Error('QR login confirmed, but the API did not return bot credentials')
        }
        log.info('Login confirmed')
        show({ status: 'confirmed' })
        return { token, accountId, userId, baseUrl: baseurl ? normalizeBaseUrl(baseurl) : api.baseUrl }
      }
      if (status === 'scaned' && last !== status) log.info('QR code scanned, waiting for confirmation')
      last = status
      if (status !== 'expired') await delay(timing.scanPollMs, signal)
    }
    log.info('QR code expired')
  }
  show({ status: 'expired' })
  throw new RefusedError(`QR login failed after ${MAX_QR_CODES} expired QR codes`)
}

/** The token goes there: never in the clear, unless the person has led the service to a server of their own. */
export function normalizeBaseUrl(given: string): string {
  const { origin, protocol } = new URL(/^https?:\/\//.test(given) ? given : `https://${given}`)
  if (protocol !== 'https:' && !process.env['WECHAT_API_URL']) throw new Error(`${origin} is not safe`)
  return origin
}

import { delay } from '@shared/utils/delay'

import type { ChannelEvents, ChannelLogger } from '../../ChannelAdapter'
import { RefusedError } from '../../keepConnected'
import { timing } from '../../timing'
import { WeixinApi } from './weixinApi'
import type { WeixinLogin } from './weixinRecords'

const MAX_QR_CODES = 3
/** The person has the code on their phone already, and nobody wants another one for a short gap in the network. */
const PATIENCE_MS = 60_000

/** States after which only a new code helps; the second after too many wrong numbers. */
const OVER: ReadonlySet<string> = new Set(['expired', 'verify_code_blocked'])

interface SignInHost {
  show(event: ChannelEvents['qr']): void
  log: ChannelLogger
  /** What the person has typed since it was last asked for. */
  takeNumber(): string | undefined
}

/** Shows codes until somebody has scanned one and confirmed. */
export async function signInByCode(
  signal: AbortSignal,
  { show, log, takeNumber }: SignInHost,
): Promise<WeixinLogin> {
  const options = { signal, patienceMs: PATIENCE_MS }
  for (let attempt = 1; attempt <= MAX_QR_CODES; attempt += 1) {
    let api = new WeixinApi()
    // The person waits for it: they hear at once why there is none.
    const { qrcode, qrcode_img_content: url } = await api.fetchQrCode({ signal })
    show({ status: 'pending', url })
    log.info(`QR code generated, waiting for scan (${attempt} of ${MAX_QR_CODES})`)
    let last = 'wait'
    while (!OVER.has(last)) {
      const number = takeNumber()
      const { status, ...answer } = await api.pollQrStatus(qrcode, number, options)
      if (status === 'confirmed') {
        const { bot_token: token, ilink_bot_id: accountId, ilink_user_id: userId, baseurl } = answer
        if (!token || !accountId || !userId) {
          throw new Error('QR login confirmed, but the API did not return bot credentials')
        }
        log.info('Login confirmed')
        show({ status: 'confirmed' })
        return { token, accountId, userId, baseUrl: baseurl ? normalizeBaseUrl(baseurl) : api.baseUrl }
      }
      if (status === 'scaned_but_redirect' && answer.redirect_host)
        api = new WeixinApi(undefined, ownHost(answer.redirect_host))
      if (status !== last) log.info(`QR login: ${status}`)
      if (status === 'need_verifycode') {
        // Asked again, it was wrong.
        if (status !== last || number) show({ status: 'number', isWrong: number !== undefined })
      } else if (last === 'need_verifycode') show({ status: 'pending', url })
      last = status
      if (!OVER.has(status)) await delay(timing.scanPollMs, signal)
    }
  }
  show({ status: 'expired' })
  throw new RefusedError(`QR login failed after ${MAX_QR_CODES} expired QR codes`)
}

/** Where people of some regions sign in: nowhere but at WeChat itself. */
function ownHost(given: string): string {
  const url = normalizeBaseUrl(given)
  if (/[./]weixin\.qq\.com$/.test(url) || process.env['WECHAT_API_URL']) return url
  throw new Error(`${url} does not belong to WeChat`)
}

/** The token goes there: never in the clear, unless the person has led the service to a server of their own. */
export function normalizeBaseUrl(given: string): string {
  const { origin, protocol } = new URL(/^https?:\/\//.test(given) ? given : `https://${given}`)
  if (protocol !== 'https:' && !process.env['WECHAT_API_URL']) throw new Error(`${origin} is not safe`)
  return origin
}

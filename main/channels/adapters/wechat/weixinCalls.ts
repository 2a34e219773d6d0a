import type { OutgoingMessage } from './weixinRecords'

/** As public descriptions of the service have them. None was ever tried on the service itself. */

export interface WeixinCall {
  path: string
  /** Without one it is a GET. */
  body?: Record<string, unknown>
}

export const calls = {
  fetchQrCode: (): WeixinCall => ({ path: '/ilink/bot/get_bot_qrcode?bot_type=3', body: {} }),
  /** The number is one that the person reads on their phone, if the service has asked for it. */
  pollQrStatus: (qrcode: string, number = ''): WeixinCall => ({
    path: `/ilink/bot/get_qrcode_status?${new URLSearchParams({ qrcode, ...(number && { verify_code: number }) })}`,
  }),
  getConfig: (userId: string, context_token: string): WeixinCall => ({
    path: '/ilink/bot/getconfig',
    body: { ilink_user_id: userId, context_token },
  }),
  /** Status 1 starts the indicator, 2 stops it. */
  sendTyping: (userId: string, typing_ticket: string, status: 1 | 2): WeixinCall => ({
    path: '/ilink/bot/sendtyping',
    body: { ilink_user_id: userId, typing_ticket, status },
  }),
  sendMessage: (msg: OutgoingMessage): WeixinCall => ({ path: '/ilink/bot/sendmessage', body: { msg } }),
}

/** Which program for bots this is; the digits count as in major·65536 + minor·256 + patch. */
const VERSION = [1, 0, 0]

export const buildHeaders = (token: string | undefined, uin: string): Record<string, string> => ({
  'content-type': 'application/json',
  'X-WECHAT-UIN': uin,
  'iLink-App-Id': 'bot',
  'iLink-App-ClientVersion': String(VERSION.reduce((sum, digits) => sum * 256 + digits)),
  ...(token && { AuthorizationType: 'ilink_bot_token', Authorization: `Bearer ${token}` }),
})

/** Comes with every body. */
export const BASE_INFO = { channel_version: VERSION.join('.') }

/** The token isn't valid any more, and somebody has to scan a code again. */
export const SESSION_EXPIRED_CODES: ReadonlySet<number> = new Set([-14, 401])

import type { OutgoingMessage } from './weixinRecords'

/** As public descriptions of the service have them. None was ever tried on the service itself. */

export interface WeixinCall {
  path: string
  /** Without one it is a GET. */
  body?: Record<string, unknown>
  headers?: Record<string, string>
}

export const calls = {
  fetchQrCode: (): WeixinCall => ({ path: '/ilink/bot/get_bot_qrcode?bot_type=3' }),
  pollQrStatus: (qrcode: string): WeixinCall => ({
    path: `/ilink/bot/get_qrcode_status?qrcode=${encodeURIComponent(qrcode)}`,
    headers: { 'iLink-App-ClientVersion': '1' },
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

export const buildHeaders = (token: string | undefined, uin: string): Record<string, string> => ({
  'content-type': 'application/json',
  'X-WECHAT-UIN': uin,
  ...(token && { AuthorizationType: 'ilink_bot_token', Authorization: `Bearer ${token}` }),
})

/** Comes with every body. */
export const BASE_INFO = { channel_version: '1.0.0' }

/** The token isn't valid any more, and somebody has to scan a code again. */
export const SESSION_EXPIRED_CODES: ReadonlySet<number> = new Set([-14, 401])

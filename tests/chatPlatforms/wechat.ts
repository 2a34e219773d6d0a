import { createCipheriv, createDecipheriv, createHash } from 'node:crypto'

import { calls } from '../../main/channels/adapters/wechat/weixinCalls.ts'
import { startPlatformServer } from './platformServer.ts'

const pathOf = ({ path }: { path: string }) => path.split('?')[0]
const PLACES = {
  qrCode: pathOf(calls.fetchQrCode()),
  qrStatus: pathOf(calls.pollQrStatus('')),
  config: pathOf(calls.getConfig('', '')),
  typing: pathOf(calls.sendTyping('', '', 1)),
}

interface Item {
  text_item?: { text: string }
  image_item?: { media: { encrypt_query_param: string; aes_key: string } }
}

/**
 * Plays the service for bots in WeChat with its storage, which holds encrypted files alone.
 *
 *     wechat.scan('confirmed')
 *     wechat.write('ada', [{ type: 1, text_item: { text: 'Hello' } }])
 */
export async function startWeChat() {
  const messages: Record<string, unknown>[] = []
  const sent: { to: string; context: string; text?: string; image?: string }[] = []
  const storage = new Map<string, Buffer>()
  let wakeUp = Promise.withResolvers<void>()
  let count = 0

  const wechat = {
    sent,
    /** Counts the sign-ins; each ends the one before. */
    session: 0,
    codes: 0,
    status: 'wait',
    typing: new Map<string, boolean>(),
    polls: 0,
    mostPolls: 0,
    /** What somebody who has the code does. */
    scan: (status: string) => void (wechat.status = status),
    /** The hosts that were asked whether somebody has scanned the code. */
    signInHosts: new Set<string>(),
    /** What a phone shows that wants to be sure. */
    number: '42',
    write(from_user_id: string, item_list: object[], more: object = {}) {
      count += 1
      wechat.push({
        message_id: count,
        from_user_id,
        to_user_id: 'bot',
        client_id: `client-${count}`,
        create_time_ms: count,
        message_type: 1,
        message_state: 2,
        context_token: `context-${from_user_id}-${count}`,
        item_list,
        ...more,
      })
    },
    push(message: Record<string, unknown>) {
      messages.push(message)
      wechat.wake()
    },
    wake() {
      wakeUp.resolve()
      wakeUp = Promise.withResolvers()
    },
    /** As part of an item; files are named in one way, pictures in the other. */
    storePicture(content: Buffer, key: Buffer) {
      const { encrypt_query_param } = wechat.store(content, key).media
      const full_url = `https://elsewhere.example/c2c/download?encrypted_query_param=${encrypt_query_param}`
      return { media: { full_url }, aeskey: key.toString('hex') }
    },
    store(content: Buffer, key: Buffer) {
      const cipher = createCipheriv('aes-128-ecb', key, null)
      storage.set(`stored-${(count += 1)}`, Buffer.concat([cipher.update(content), cipher.final()]))
      const aes_key = Buffer.from(key.toString('hex')).toString('base64')
      return { media: { encrypt_query_param: `stored-${count}`, aes_key } }
    },
  }

  const server = await startPlatformServer(async ({ path, headers, raw, body }, response) => {
    const { pathname, searchParams } = new URL(path, 'http://wechat')
    if (pathname.startsWith('/ilink/') && headers['ilink-app-id'] !== 'bot')
      return { status: 400, body: { errmsg: 'unknown app' } }
    if (pathname === PLACES.qrCode) {
      wechat.codes += 1
      wechat.status = 'wait'
      return {
        body: { qrcode: `q${wechat.codes}`, qrcode_img_content: `https://example.com/q${wechat.codes}` },
      }
    }
    if (pathname === PLACES.qrStatus) {
      if (headers['ilink-app-clientversion'] !== '65536')
        return { status: 400, body: { errmsg: 'client too old' } }
      wechat.signInHosts.add(headers.host!)
      if (wechat.status === 'need_verifycode' && searchParams.get('verify_code') === wechat.number)
        wechat.status = 'confirmed'
      if (wechat.status === 'scaned_but_redirect') {
        wechat.status = 'scaned'
        const redirect_host = `http://${headers.host}`.replace('127.0.0.1', 'localhost')
        return { body: { status: 'scaned_but_redirect', redirect_host } }
      }
      if (wechat.status !== 'confirmed') return { body: { status: wechat.status } }
      const bot_token = `token-${(wechat.session += 1)}`
      const baseurl = `http://${headers.host}`
      return {
        body: { status: 'confirmed', bot_token, ilink_bot_id: 'bot', ilink_user_id: 'owner', baseurl },
      }
    }
    if (pathname === '/c2c/download') return { body: storage.get(searchParams.get('encrypted_query_param')!) }
    if (pathname === '/c2c/upload') {
      const name = searchParams.get('filekey')!
      if (raw.length !== Number(searchParams.get('size'))) return { status: 400, body: {} }
      storage.set(name, raw)
      return { headers: { 'x-encrypted-param': name }, body: {} }
    }
    if (headers.authorization !== `Bearer token-${wechat.session}`) {
      return { body: { ret: -1, errcode: -14, errmsg: 'session timeout' } }
    }
    switch (pathname) {
      case '/ilink/bot/getupdates': {
        wechat.polls += 1
        wechat.mostPolls = Math.max(wechat.mostPolls, wechat.polls)
        const gone = new Promise<void>((resolve) => response.on('close', resolve))
        void gone.then(() => (wechat.polls -= 1))
        const from = Number(body['get_updates_buf'] || 0)
        const { session } = wechat
        while (messages.length <= from && !response.destroyed && session === wechat.session) {
          await Promise.race([wakeUp.promise, gone])
        }
        if (session !== wechat.session) return { body: { ret: -1, errcode: -14, errmsg: 'session timeout' } }
        return { body: { ret: 0, msgs: messages.slice(from), get_updates_buf: String(messages.length) } }
      }
      case PLACES.config:
        return { body: { ret: 0, typing_ticket: 'ticket' } }
      case PLACES.typing:
        wechat.typing.set(String(body['ilink_user_id']), body['status'] === 1)
        return { body: {} }
      case '/ilink/bot/getuploadurl':
        return {
          body: {
            upload_full_url: `https://elsewhere.example/c2c/upload?filekey=${String(body['filekey'])}&size=${String(body['filesize'])}`,
          },
        }
    }
    const { msg } = body as {
      msg: { to_user_id: string; context_token: string; item_list: Item[] }
    }
    const [item] = msg.item_list
    sent.push({
      to: msg.to_user_id,
      context: msg.context_token,
      ...(item?.text_item && { text: item.text_item.text }),
      ...(item?.image_item && { image: readImage(item.image_item.media) }),
    })
    return { body: {} }
  })

  /** What people get to see, by its digest. */
  const readImage = ({ encrypt_query_param, aes_key }: { encrypt_query_param: string; aes_key: string }) => {
    const digits = Buffer.from(aes_key, 'base64').toString()
    if (!/^[\da-f]{32}$/.test(digits)) return 'a picture that no phone can open'
    const decipher = createDecipheriv('aes-128-ecb', Buffer.from(digits, 'hex'), null)
    const bytes = Buffer.concat([decipher.update(storage.get(encrypt_query_param)!), decipher.final()])
    return createHash('md5').update(bytes).digest('hex')
  }
  return Object.assign(wechat, { url: server.url, requests: server.requests, stop: server.stop })
}

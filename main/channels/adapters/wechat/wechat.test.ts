import { createHash, randomBytes } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it, vi } from 'vitest'

import { channelFolder } from '@main/channels/ChannelAdapter'
import { renderQrImage } from '@main/channels/qrImage'
import { timing } from '@main/channels/timing'
import { agentChannelService } from '@main/data/channel/AgentChannelService'
import { startWeChat } from '@tests/chatPlatforms/wechat'
import { playPlatform, testChannels } from '@tests/support/testChannels'

const text = (said: string) => [{ type: 1, text_item: { text: said } }]

async function testWeChat(allowed_chat_ids: string[]) {
  const wechat = await playPlatform(startWeChat, 'WECHAT_API_URL', 'WECHAT_CDN_URL')
  const channels = await testChannels()
  Object.assign(timing, { scanPollMs: 5, acceptedMs: 20 })
  const opening = channels.openChannel('wechat', { allowed_chat_ids })
  await vi.waitFor(() => expect(wechat.codes).toBe(1))
  wechat.scan('confirmed')
  const channel = await opening
  return {
    ...channels,
    wechat,
    channel,
    isConnected: () =>
      vi.waitFor(() =>
        expect(channels.app.get('ChannelManager').getAdapter(channel.id)?.connected).toBe(true),
      ),
    asked: () => JSON.stringify(channels.server.requests.map(({ body }) => body)),
    untilSent: (count: number) => vi.waitFor(() => expect(wechat.sent.length).toBeGreaterThanOrEqual(count)),
  }
}

it('answers people with the context of their last message, and skips what it can not read', async () => {
  const { wechat, server, untilSent, app, isConnected } = await testWeChat(['ada'])
  server.reply = 'See https://a.example/b'
  wechat.write('bob', text('/whoami'))
  await untilSent(1)
  expect(wechat.sent[0]).toMatchObject({
    to: 'bob',
    context: 'context-bob-1',
    text: expect.stringContaining('bob'),
  })
  wechat.push({ message_id: 'of an unknown form' })
  wechat.write('ada', text('Hi'))
  wechat.write('ada', text('not of a person'), { message_type: 2 })
  wechat.write('ada', text('there'))
  await untilSent(2)
  expect(wechat.sent[1]).toEqual({ to: 'ada', context: 'context-ada-4', text: 'See https://a.example/b' })
  await vi.waitFor(() => expect(wechat.typing.get('ada')).toBe(false))

  // The sign-in, the contexts and the place in the stream of messages outlive the program.
  await app.restart()
  await isConnected()
  wechat.write('ada', text('Still there?'))
  await untilSent(3)
  expect(wechat.sent).toHaveLength(3)
  expect(wechat.codes).toBe(1)
  expect(wechat.mostPolls).toBe(1)
})

it('reads and writes what only the storage of the platform holds', async () => {
  const { wechat, server, untilSent, workspace, asked } = await testWeChat(['ada'])
  const picture = renderQrImage('A picture')
  writeFileSync(path.join(workspace, 'answer.png'), picture)
  const input = { file_path: 'answer.png' }
  server.next({ toolCalls: [{ name: 'mcp__zentri-tools__notify', input }] }, 'Sent')
  const image = wechat.storePicture(picture, randomBytes(16))
  const file = wechat.store(Buffer.from('Low tide at six'), randomBytes(16))
  const damaged = { media: { ...file.media, aes_key: randomBytes(24).toString('base64') } }
  wechat.write('ada', [
    { type: 2, image_item: image },
    { type: 4, file_item: { ...file, file_name: 'tides.txt' } },
    { type: 4, file_item: { ...damaged, file_name: 'storms.txt' } },
    { type: 4, file_item: { media: {}, file_name: 'nowhere.txt' } },
    { type: 3, voice_item: {} },
  ])
  await untilSent(2)
  expect(wechat.sent[0]!.image).toBe(createHash('md5').update(picture).digest('hex'))
  expect(asked()).toContain('[voice]')
  expect(asked()).toContain('[storms.txt — download failed]')
  expect(asked()).toContain('[nowhere.txt — download failed]')
  const kept = path.join(workspace, '.zentri-studio')
  const [photo] = readdirSync(path.join(kept, 'channel-images'))
  expect(readFileSync(path.join(kept, 'channel-images', photo!))).toEqual(picture)
  const [tides] = readdirSync(path.join(kept, 'channel-files'))
  expect(readFileSync(path.join(kept, 'channel-files', tides!), 'utf8')).toBe('Low tide at six')
})

it('signs in people of other regions, and those who have to type a number', async () => {
  const { wechat, manager, channel, isConnected } = await testWeChat(['ada'])
  wechat.session += 1
  wechat.wake()
  const signIn = () => manager.getSignIn(channel.id)
  const until = (state: object) => vi.waitFor(() => expect(signIn()).toMatchObject(state))
  await until({ status: 'pending' })
  for (const status of ['scaned_but_redirect', 'something new', 'need_verifycode']) {
    wechat.scan(status)
    await vi.waitFor(() => expect(JSON.stringify(manager.getChannelLogs(channel.id))).toContain(status))
  }
  await until({ status: 'number', isWrong: false })
  const answer = (number: string) => manager.getAdapter(channel.id)!.answerSignIn!(number)
  answer('24')
  await until({ status: 'number', isWrong: true })
  answer(wechat.number)
  await isConnected()
  expect([...wechat.signInHosts].map((host) => host.split(':')[0])).toEqual(['127.0.0.1', 'localhost'])
  expect(wechat.codes).toBe(2)
})

it('asks for another code when the platform has ended the session, but not for ever', async () => {
  const { wechat, manager, channel, isConnected } = await testWeChat(['ada'])
  const folder = channelFolder(channel.id)
  expect(readFileSync(path.join(folder, 'login.json'), 'utf8')).not.toContain('token-1')
  wechat.session += 1
  wechat.wake()
  await vi.waitFor(() => expect(manager.getSignIn(channel.id)?.url).toContain('q2'))
  expect(manager.getAdapter(channel.id)?.connected).toBe(false)
  for (const code of [3, 4]) {
    wechat.scan('expired')
    await vi.waitFor(() => expect(wechat.codes).toBe(code))
  }
  wechat.scan('expired')
  await vi.waitFor(() => expect(manager.getSignIn(channel.id)?.status).toBe('expired'))
  expect(manager.getChannelLogs(channel.id).at(-1)?.message).toContain('after 3 expired QR codes')

  const code = manager.waitForQrUrl(channel.id)
  agentChannelService.updateChannel(channel.id, { config: {} })
  await code
  wechat.scan('confirmed')
  await isConnected()
  agentChannelService.deleteChannel(channel.id)
  await vi.waitFor(() => expect(existsSync(folder)).toBe(false))
})

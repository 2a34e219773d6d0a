import { expect, it, onTestFinished, vi } from 'vitest'

import { timing } from '@main/channels/timing'
import { agentChannelService } from '@main/data/channel/AgentChannelService'
import { startQQ } from '@tests/chatPlatforms/qq'
import { playPlatform, testChannels } from '@tests/support/testChannels'

import { PassiveReplies } from './passiveReplies'

const ada = { author: { id: '1', user_openid: 'ada' } }

async function testQQ(allowed_chat_ids: string[]) {
  const qq = await playPlatform(startQQ, 'QQ_API_URL', 'QQ_TOKEN_URL')
  const channels = await testChannels()
  const { appId: app_id, clientSecret: client_secret } = qq
  const channel = await channels.openChannel('qq', { app_id, client_secret, allowed_chat_ids })
  return {
    ...channels,
    qq,
    channel,
    untilSent: (count: number) => vi.waitFor(() => expect(qq.sent.length).toBeGreaterThanOrEqual(count)),
  }
}

it('answers each kind of chat as its own, and as often as QQ allows to one message', async () => {
  const { qq, server, untilSent } = await testQQ(['c2c:ada', 'channel:7'])
  qq.mayPush = true
  const words = Array.from({ length: 1400 }, (_, index) => `word${index}`).join(' ')
  server.reply = words
  const group = { group_openid: 'g', author: { member_openid: 'bob' } }
  const asked = qq.write('GROUP_AT_MESSAGE_CREATE', ' /whoami', group)
  await untilSent(1)
  expect(qq.sent[0]).toMatchObject({ path: '/v2/groups/g/messages', msg_type: 2, msg_id: asked, msg_seq: 1 })
  expect(qq.sent[0]!.markdown?.content).toContain('group:g')

  const id = qq.write('C2C_MESSAGE_CREATE', 'Tell me <emoji:4>everything', ada)
  await untilSent(1 + Math.ceil(words.length / 2000))
  const [, ...pieces] = qq.sent
  expect(pieces.map(({ markdown }) => markdown?.content).join(' ')).toBe(words)
  expect(pieces.map(({ msg_id, msg_seq }) => [msg_id, msg_seq])).toEqual([
    ...[1, 2, 3, 4].map((seq) => [id, seq]),
    ...pieces.slice(4).map(() => [undefined, undefined]),
  ])

  server.reply = 'Hello'
  const inGuild = { channel_id: '7', guild_id: '9', author: { id: '2', username: 'Bob' } }
  const written = qq.write('AT_MESSAGE_CREATE', '<@!1> Hi', inGuild)
  await untilSent(pieces.length + 2)
  expect(qq.sent.at(-1)).toEqual({
    path: '/channels/7/messages',
    markdown: { content: 'Hello' },
    msg_type: 2,
    msg_id: written,
  })
})

it('sends an answer without its web addresses, which QQ refuses, and says so', async () => {
  const { qq, server, untilSent } = await testQQ(['c2c:ada', 'dm:9'])
  server.reply = `The [manual](https://foxes.example/a) of github.com is in README.md. ${'More of it. '.repeat(200)}`
  qq.write('C2C_MESSAGE_CREATE', 'Where?', ada)
  await untilSent(2)
  const [first, second] = qq.sent.map(({ markdown }) => markdown!.content)
  expect(first).toMatch(/^The manual of … is in README\.md\. More[^]*\n\nQQ takes no web addresses/)
  expect(second).toMatch(/^More.*it\.$/)

  qq.mayWriteMarkdown = false
  server.reply = 'https://foxes.example'
  qq.write('DIRECT_MESSAGE_CREATE', 'Where?', { guild_id: '9', author: { id: '2' } })
  await untilSent(3)
  expect(qq.sent.at(-1)!.content).toMatch(/^…\n\nQQ takes/)
})

it('sends what an agent says meanwhile as an answer to the last message, and leaves room for the reply', async () => {
  const { qq, server, untilSent, manager, channel } = await testQQ(['c2c:ada'])
  const notify = () => manager.getAdapter(channel.id)!.sendMessage('c2c:ada', 'Still at it')
  server.reply = async () => {
    for (let count = 0; count < 2; count += 1) await notify()
    await expect(notify()).rejects.toThrow('40034102')
    return 'Done'
  }
  const msg_id = qq.write('C2C_MESSAGE_CREATE', 'Tidy up', ada)
  await untilSent(3)
  expect(qq.sent).toMatchObject([1, 2, 3].map((msg_seq) => ({ msg_id, msg_seq })))
})

it('reads files that the storage hands out without a key, and says which it could not have', async () => {
  const { qq, server, untilSent } = await testQQ(['c2c:ada'])
  qq.addFile('tides', Buffer.from('Low tide at six'))
  server.reply = 'I see'
  qq.mayWriteMarkdown = false
  qq.write('C2C_MESSAGE_CREATE', '', {
    ...ada,
    attachments: [
      { url: `${qq.url}/files/tides`, filename: 'tides.txt', content_type: 'text/plain' },
      { url: `${qq.url}/nowhere`, filename: 'storms.txt', size: 30_000_000 },
    ],
  })
  await untilSent(1)
  expect(qq.sent[0]).toMatchObject({ content: 'I see', msg_type: 0, msg_seq: 1 })
  const asked = JSON.stringify(server.requests.map(({ body }) => body))
  expect(asked).toContain('tides.txt')
  expect(asked).toContain('[storms.txt — download failed]')
})

it('misses nothing and answers nothing twice, however the connection breaks', async () => {
  const { qq, server, untilSent, manager, channel } = await testQQ(['c2c:ada'])
  timing.stableAfterMs = 0
  server.reply = ({ call }) => `Heard ${/round \d+/.exec(call!.prompt)?.[0]}`
  const breaks = [
    () => qq.breakLine(4009),
    () => qq.breakLine(),
    () => qq.say({ op: 7 }),
    () => qq.say({ op: 9, d: false }),
    () => qq.breakLine(4900),
  ]
  const isConnected = () => expect(manager.getAdapter(channel.id)?.connected).toBe(true)
  for (let round = 0; round < 100; round += 1) {
    const greeted = qq.greetings.length
    breaks[round % breaks.length]!()
    await vi.waitFor(() => expect(qq.greetings.length).toBeGreaterThan(greeted), { interval: 2 })
    await vi.waitFor(isConnected, { interval: 2 })
  }
  expect(qq.mostSockets).toBe(1)
  expect(new Set(qq.greetings)).toEqual(new Set(['identify', 'resume']))

  qq.breakLine()
  qq.write('C2C_MESSAGE_CREATE', 'round 1', ada)
  await untilSent(1)
  qq.breakLine()
  await vi.waitFor(() => expect(qq.greetings.at(-1)).toBe('resume'))
  qq.write('C2C_MESSAGE_CREATE', 'round 2', ada)
  await untilSent(2)
  expect(qq.sent.map(({ markdown }) => markdown?.content)).toEqual(['Heard round 1', 'Heard round 2'])

  // A change of the channel in mid-answer doesn't cost the answer its place below the question.
  server.reply = async () => {
    await manager.syncChannel(channel.id, { awaitConnect: true })
    return 'Heard round 3'
  }
  const id = qq.write('C2C_MESSAGE_CREATE', 'round 3', ada)
  await untilSent(3)
  expect(qq.sent.at(-1)).toMatchObject({ msg_id: id, msg_seq: expect.any(Number) })

  expect(qq.greetings.at(-1)).toBe('resume')
  qq.appId = 'another bot'
  agentChannelService.updateChannel(channel.id, { config: { app_id: qq.appId } })
  await vi.waitFor(() => expect(qq.greetings.at(-1)).toBe('identify'))
})

it('answers a message no more when its time is over', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const warn = vi.fn()
  const replies = new PassiveReplies(warn)
  for (const chat of ['c2c:ada', 'group:g']) replies.add(chat, 'm')
  vi.advanceTimersByTime(6 * 60_000)
  expect(replies.take('c2c:ada', 'm')).toBe(1)
  expect(replies.take('group:g', 'm')).toBeUndefined()
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('window lapsed'))
})

it('gives up for a wrong secret alone, and keeps tokens out of the log', async () => {
  const { qq, manager, channel } = await testQQ([])
  qq.tokenAnswers.push({ body: { access_token: 'secret-token' } }, { status: 500, body: {} })
  await manager.syncChannel(channel.id, { awaitConnect: true }).catch(() => {})
  await vi.waitFor(() => expect(manager.getAdapter(channel.id)?.connected).toBe(true))
  const log = () => manager.getChannelLogs(channel.id).map(({ message }) => message)
  expect(log().join('\n')).toContain('Invalid token response from QQ API: access_token')
  expect(log().join('\n')).not.toContain('secret-token')

  qq.clientSecret = 'another one'
  await expect(manager.syncChannel(channel.id, { awaitConnect: true })).rejects.toThrow('does not accept')
  const asked = qq.requests.length
  expect(log().filter((line) => line.includes('does not accept'))).toHaveLength(1)
  await manager.getAdapter(channel.id)?.disconnect()
  expect(qq.requests).toHaveLength(asked)
})

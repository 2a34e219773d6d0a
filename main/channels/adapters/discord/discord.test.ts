import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import { application } from '@main/core/application'
import { agentChannelService } from '@main/data/channel/AgentChannelService'
import { startDiscord } from '@tests/chatPlatforms/discord'
import { playPlatform, testChannels } from '@tests/support/testChannels'

/** A single dot. */
const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

async function testDiscord(allowed: string[]) {
  const discord = await playPlatform(startDiscord, 'DISCORD_API_URL')
  const channels = await testChannels()
  const config = { bot_token: discord.token, allowed_channel_ids: allowed }
  const channel = await channels.openChannel('discord', config)
  return { ...channels, discord, channel }
}

it('lets answers grow in their chats, in as many messages as they need', async () => {
  const { discord, server, until, sessions } = await testDiscord(['channel:1', '2', 'dm:3'])
  const words = Array.from({ length: 500 }, (_, index) => `word${index}`).join(' ')
  const growing = until(() => expect(discord.sent.length).toBeGreaterThan(0))
  discord.refusals.push({ status: 429, body: { message: 'You are being rate limited.', retry_after: 0.01 } })
  server.reply = ({ body }) =>
    JSON.stringify(body).includes('weather') ? { text: words, hold: { after: 50, until: growing } } : 'Noon'
  discord.write('1', '<@9> How is the')
  discord.write('1', 'weather?')
  discord.write('2', 'What time is it?')
  discord.write('3', 'And here?', { guild_id: undefined })
  await until(() => {
    const said = (channel: string) =>
      discord.sent
        .filter((message) => message.channel === channel)
        .map(({ content }) => content)
        .join(' ')
    expect(said('1')).toBe(words)
    expect([said('2'), said('3')]).toEqual(['Noon', 'Noon'])
  })
  expect(sessions()).toHaveLength(3)
})

it('answers neither strangers nor other bots, and knows the commands of the menu', async () => {
  const { discord, server, until } = await testDiscord(['channel:1'])
  await until(() => expect(discord.commands.map(({ name }) => name)).toContain('compact'))
  discord.write('1', 'I am a bot, too', { author: { id: '8', username: 'other', bot: true } })
  discord.write('13', 'Let me in')
  discord.write('13', '/whoami')
  await until(() => expect(discord.sent[0]).toMatchObject({ channel: '13' }))
  expect(discord.sent[0]!.content).toContain('ID of this chat: channel:13')
  discord.choose('13', 'new')
  discord.choose('13', 'whoami')
  discord.choose('1', 'new')
  await until(() => expect(discord.sent[1]).toMatchObject({ channel: '1', content: 'New session started.' }))
  expect(discord.answers).toEqual([
    { type: 4, data: { content: 'This bot does not answer in this channel.', flags: 64 } },
    { type: 4, data: { content: expect.stringContaining('channel:13'), flags: 64 } },
    { type: 5, data: { flags: 64 } },
  ])
  expect(server.requests).toEqual([])
})

it('begins a new session before what is written next, however slow Discord is', async () => {
  const { discord, server, until } = await testDiscord(['channel:1'])
  server.reply = 'Hello'
  discord.untilAnswered = until(() => expect(discord.sent.length).toBeGreaterThan(0))
  discord.choose('1', 'new')
  discord.write('1', 'Hi')
  await until(() => expect(discord.sent).toHaveLength(2))
  expect(discord.sent.map(({ content }) => content)).toEqual(['New session started.', 'Hello'])
})

it('takes files in and sends them out', async () => {
  const { discord, server, until, workspace, asked } = await testDiscord(['channel:1'])
  writeFileSync(path.join(workspace, 'answer.txt'), 'High tide at noon')
  const input = { file_path: 'answer.txt', message: 'Here you are' }
  server.next({ toolCalls: [{ name: 'mcp__zentri-tools__notify', input }] }, 'Sent')
  const attachments = [
    discord.addFile('tides.txt', Buffer.from('Low tide at six')),
    discord.addFile('tides.png', Buffer.from(PICTURE, 'base64')),
  ]
  discord.write('1', '', { attachments })
  await until(() => expect(discord.sent.at(-1)?.content).toBe('Sent'))
  expect(discord.documents).toEqual([{ channel: '1', filename: 'answer.txt', content: 'High tide at noon' }])
  const [, file] = /- (\.zentri-studio\/channel-files\/[^\\"]+tides\.txt)/.exec(asked())!
  expect(readFileSync(path.join(workspace, file!), 'utf8')).toBe('Low tide at six')
  expect(asked()).toMatch(/- \.zentri-studio\/channel-images\/[\w-]+\.png/)
})

it('answers once, however often its socket breaks meanwhile, and misses nothing', async () => {
  const { discord, server, until } = await testDiscord(['channel:1'])
  discord.sendsAgain = 3
  const rest = Promise.withResolvers<void>()
  server.next({ text: ['One ', 'two'], hold: { after: 1, until: rest.promise } })
  server.reply = 'Three'
  discord.write('1', 'Count')
  await until(() => expect(discord.sent).toHaveLength(1))
  const breaks = [
    () => discord.breakLine(),
    () => discord.breakLine(4000),
    () => discord.say({ op: 7, d: null }),
  ]
  for (let round = 0; round < 20; round += 1) {
    breaks[round % 3]!()
    if (round === 10) discord.write('1', 'Go on')
    await until(() => expect(discord.greetings).toHaveLength(round + 2))
  }
  rest.resolve()
  await until(() => expect(discord.sent.map(({ content }) => content)).toEqual(['One two', 'Three']))
  expect(discord.mostSockets).toBe(1)
  expect(new Set(discord.greetings.slice(1))).toEqual(new Set(['resume']))

  // Nobody answers on this line any more.
  Object.assign(discord, { isDeaf: true, heartbeatMs: 10 })
  discord.breakLine()
  await until(() => expect(discord.greetings.length).toBeGreaterThan(22))
  Object.assign(discord, { isDeaf: false, heartbeatMs: 20_000 })
  await until(() => {
    // The line of a moment ago may be ending yet.
    discord.say({ op: 9, d: false })
    expect(discord.greetings.at(-1)).toBe('identify')
  })
  discord.write('1', 'And now?')
  await until(() => expect(discord.sent).toHaveLength(3))
})

it('misses nothing while its channel is changed and while the program starts anew', async () => {
  const { discord, server, until, channel, app } = await testDiscord(['channel:1'])
  server.reply = 'Here I am'
  // Before the first message, too: the end may be a crash.
  const file = application.getPath('feature.channels.waiting.file')
  await until(() => expect(readFileSync(file, 'utf8')).toContain('"session-'))
  discord.onLeft = () => discord.write('1', 'Are you there?')
  agentChannelService.updateChannel(channel.id, { config: { allowed_channel_ids: ['channel:1', '2'] } })
  await until(() => expect(discord.sent).toHaveLength(1))
  await app.restart()
  await until(() => expect(discord.sent).toHaveLength(2))
  expect(discord.greetings).toEqual(['identify', 'resume', 'resume'])
})

it('says once that its token is wrong', async () => {
  const { discord, manager, channel, until } = await testDiscord(['channel:1'])
  const errors = () => manager.getChannelLogs(channel.id).filter(({ level }) => level === 'error')
  agentChannelService.updateChannel(channel.id, { config: { bot_token: 'wrong' } })
  await until(() => expect(errors()).toHaveLength(1))
  expect(errors()[0]!.message).toMatch(/^Discord does not accept/)
  const asked = discord.requests.length
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(discord.requests).toHaveLength(asked)
})

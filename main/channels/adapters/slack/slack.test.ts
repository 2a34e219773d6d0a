import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it } from 'vitest'

import { agentChannelService } from '@main/data/channel/AgentChannelService'
import { startSlack } from '@tests/chatPlatforms/slack'
import { playPlatform, testChannels } from '@tests/support/testChannels'

import { fromSlackMarkdown, toSlackMarkdown } from './slackMarkdown'

async function testSlack(allowed: string[]) {
  const slack = await playPlatform(startSlack, 'SLACK_API_URL')
  const channels = await testChannels()
  const channel = await channels.openChannel('slack', {
    bot_token: slack.botToken,
    app_token: slack.appToken,
    allowed_channel_ids: allowed,
  })
  return { ...channels, slack, channel }
}

it.each([
  [
    '**Rain** is *likely*, see [here](https://a.example/?b=1&c=2)',
    '*Rain* is _likely_, see <https://a.example/?b=1&amp;c=2|here>',
  ],
  ['这是**重要**的。', '这是\u200B*重要*\u200B的。'],
  ['## Tides\n\n~~Noon~~ now', '*Tides*\n\n~Noon~ now'],
  ['Call `**f**` and\n```sh\n# **not** bold\n```', 'Call `**f**` and\n\n```\n# **not** bold\n```'],
  ['* one\n* two *three* four\n\n2 * 3 * 4', '• one\n• two _three_ four\n\n2 * 3 * 4'],
  ['| City | Tide |\n|---|---|\n| **Brest** | 6 |', '```\nCity  | Tide\n------|-----\nBrest | 6   \n```'],
  ['\\(a_1\\): **注意：**见 https://a.b/c，后面', '`a_1`: *注意：*\u200B见 <https://a.b/c>，后面'],
  [
    '| a | b |\n|-|-|\n| 1<br>2 | `c|d` $x|y$ |',
    '```\na   | b        \n----|----------\n1 2 | c|d $x|y$\n```',
  ],
  ['Well[^1]\n\n[^1]: A *note*', 'Well[1]\n\n[1] A _note_'],
  [
    '1. Type\n   - this\n     ```sh\n     ls\n     ```\n   > and wait',
    '1. Type\n   • this\n```\nls\n```\n> and wait',
  ],
  ['10<sup>6</sup> H<sub>2</sub>O<br><u>now</u>\n\n<p>A &amp; <i>B</i></p>', '10⁶ H₂O\nnow\n\nA &amp; _B_'],
  ['> [!TIP]\n> Wait', '> *Tip*\n> \n> Wait'],
  ['<i></i> <b>**Twice**</b>\n\n> One\n>\n> > two', '*Twice*\n\n> One\n> \n> two'],
  ['> quoted <!channel> & `Map<T>`', '> quoted &lt;!channel&gt; &amp; `Map&lt;T&gt;`'],
  ['An unmatched ` stays, and %%BOLD_7%% too', 'An unmatched ` stays, and %%BOLD_7%% too'],
  ['', ''],
])('writes %j as Slack does', (markdown, expected) => {
  expect(toSlackMarkdown(markdown)).toBe(expected)
})

it('reads what Slack writes', () => {
  const text =
    '<@U123> is 1 &lt; 2 &amp;&amp; true on <http://a.example|a.example> or <https://b.example|that page>?'
  expect(fromSlackMarkdown(text)).toBe('is 1 < 2 && true on a.example or [that page](https://b.example)?')
})

it('lets answers grow in their chats, and marks messages until they are answered', async () => {
  const { slack, server, until, sessions, asked } = await testSlack(['C1', 'C2'])
  const words = Array.from({ length: 1000 }, (_, index) => `word${index}`).join(' ')
  const growing = until(() => expect(slack.sent.length).toBeGreaterThan(0))
  slack.refusals.push({
    status: 429,
    headers: { 'retry-after': '0.01' },
    body: { ok: false, error: 'ratelimited' },
  })
  server.reply = ({ body }) =>
    JSON.stringify(body).includes('weather')
      ? { text: words, hold: { after: 50, until: growing } }
      : 'Noon & sun'
  slack.write('C1', 'How is the')
  slack.write('C1', 'weather?')
  await until(() => expect(slack.reactions.size).toBe(2))
  slack.write('C2', 'What time is it?')
  await until(() => {
    const said = (channel: string) =>
      slack.sent
        .filter((message) => message.channel === channel)
        .map(({ text }) => text)
        .join(' ')
    expect(said('C1')).toBe(words)
    expect(said('C2')).toBe('Noon &amp; sun')
  })
  expect(sessions()).toHaveLength(2)
  expect(asked()).toContain('Ada Lovelace')
  await until(() => expect(slack.reactions.size).toBe(0))
})

it('marks no message any more that gets no answer', async () => {
  const { slack, server, until } = await testSlack(['C1'])
  server.reply = ' '
  slack.write('C1', 'Thanks!')
  await until(() => expect(slack.reactions.size).toBe(1))
  await until(() => expect(slack.reactions.size).toBe(0))
  expect(slack.sent).toEqual([])
})

it('lets nobody wait for the name of somebody else', async () => {
  const { slack, until, asked } = await testSlack(['C1', 'C2'])
  slack.untilNamed = until(() => expect(slack.sent).toHaveLength(1))
  slack.write('C1', 'Hello')
  slack.command('C2', '/help')
  await until(() => expect(slack.sent).toHaveLength(2))
  expect(slack.sent.map(({ channel }) => channel)).toEqual(['C2', 'C1'])
  expect(asked()).toContain('Ada Lovelace')
})

it('answers neither strangers nor other bots, and knows the commands of the menu', async () => {
  const { slack, server, until } = await testSlack(['C1'])
  slack.write('C1', 'I am a bot, too', { bot_id: 'B2' })
  slack.write('C1', 'changed', { subtype: 'message_changed' })
  slack.write('C13', 'Let me in')
  slack.command('C13', '/help')
  slack.command('C13', '/whoami')
  slack.command('C1', '/new')
  await until(() => expect(slack.sent).toHaveLength(2))
  expect(slack.sent.find(({ channel }) => channel === 'C13')?.text).toContain('ID of this chat: C13')
  expect(slack.sent.find(({ channel }) => channel === 'C1')?.text).toBe('New session started.')
  expect(server.requests).toEqual([])
  expect(slack.reactions.size).toBe(0)
})

it('takes files in and sends them out, and shows its token to Slack alone', async () => {
  const { slack, server, until, workspace, asked } = await testSlack(['C1'])
  writeFileSync(path.join(workspace, 'answer.txt'), 'High tide at noon')
  const input = { file_path: 'answer.txt', message: 'Here you are' }
  server.next({ toolCalls: [{ name: 'mcp__zentri-tools__notify', input }] }, 'Sent')
  const elsewhere = { name: 'away.txt', url_private: slack.url.replace('127.0.0.1', 'files.invalid') }
  const files = [slack.addFile('tides.txt', Buffer.from('Low tide at six')), elsewhere]
  const thread = '1699999999.000001'
  slack.write('C1', '', { subtype: 'file_share', files, thread_ts: thread })
  await until(() => expect(slack.sent.at(-1)).toMatchObject({ text: 'Sent', thread }))
  const document = { filename: 'answer.txt', content: 'High tide at noon' }
  expect(slack.documents).toEqual([{ channel: 'C1', thread, ...document }])
  const [, file] = /- (\.zentri-studio\/channel-files\/[^\\"]+tides\.txt)/.exec(asked())!
  expect(readFileSync(path.join(workspace, file!), 'utf8')).toBe('Low tide at six')
  expect(asked()).toContain('[away.txt — download failed]')

  server.next('Heard by all')
  slack.write('C1', 'Also for the channel', { subtype: 'thread_broadcast', thread_ts: thread })
  await until(() => expect(slack.sent.at(-1)).toMatchObject({ text: 'Heard by all', thread }))
})

it('answers once, however often its socket breaks meanwhile', async () => {
  const { slack, server, until } = await testSlack(['C1'])
  slack.sendsAgain = 3
  const rest = Promise.withResolvers<void>()
  server.next({ text: ['One ', 'two'], hold: { after: 1, until: rest.promise } })
  server.reply = 'Three'
  slack.write('C1', 'Count')
  await until(() => expect(slack.sent).toHaveLength(1))
  for (let round = 0; round < 20; round += 1) {
    slack.breakLine(round % 2 === 0 ? 'refresh_requested' : undefined)
    if (round === 10) slack.write('C1', 'Go on')
    await until(() => expect(slack.greetings).toBe(round + 2))
  }
  rest.resolve()
  await until(() => expect(slack.sent.map(({ text }) => text)).toEqual(['One two', 'Three']))
  expect(slack.mostSockets).toBe(1)
  expect(server.requests).toHaveLength(2)
})

it.each(['bot_token', 'app_token'])('says once that its %s is wrong', async (key) => {
  const { slack, manager, channel, until } = await testSlack(['C1'])
  agentChannelService.updateChannel(channel.id, { config: { [key]: 'wrong' } })
  const errors = () => manager.getChannelLogs(channel.id).filter(({ level }) => level === 'error')
  await until(() => expect(errors()).toHaveLength(1))
  expect(errors()[0]!.message).toMatch(/^Slack does not accept .* token: invalid_auth\)/)
  const asked = slack.requests.length
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(slack.requests).toHaveLength(asked)
})

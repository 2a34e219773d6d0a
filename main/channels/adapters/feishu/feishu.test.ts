import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { expect, it, vi } from 'vitest'

import type { AgentChannel } from '@shared/data/channel'

import { createConfigTool } from '@main/agents/tools/configTool'
import { createToolServer } from '@main/ai/tools/toolServer'
import { timing } from '@main/channels/timing'
import { agentChannelService } from '@main/data/channel/AgentChannelService'
import { startFeishu } from '@tests/chatPlatforms/feishu'
import { askToolServer } from '@tests/support/askToolServer'
import { playPlatform, testChannels } from '@tests/support/testChannels'

import { readFrame, writeFrame } from './feishuFrames'

const HOSTS = ['FEISHU_API_URL', 'FEISHU_ACCOUNTS_URL', 'LARK_API_URL', 'LARK_ACCOUNTS_URL']

async function testFeishu(allowed_chat_ids: string[]) {
  const feishu = await playPlatform(startFeishu, ...HOSTS)
  const channels = await testChannels()
  const { appId: app_id, appSecret: app_secret } = feishu
  const channel = await channels.openChannel('feishu', { app_id, app_secret, allowed_chat_ids })
  return {
    ...channels,
    feishu,
    channel,
    asked: () => JSON.stringify(channels.server.requests.map(({ body }) => body)),
    untilSent: (count: number) => vi.waitFor(() => expect(feishu.sent.length).toBeGreaterThanOrEqual(count)),
  }
}

it('speaks the language of the long connection byte for byte as the official client', () => {
  const written =
    'CICAgICAgICAgAEQrAIYByABKg0KBHR5cGUSBWV2ZW50Kg8KCm1lc3NhZ2VfaWQSAW0qCAoDc3VtEgExKggKA3NlcRIBMCoMCgZiaXpfcnQSAi0xMgRub25lOgRqc29uQgx7ImNvZGUiOjIwMH1KAsO8'
  const frame = readFrame(Buffer.from(written, 'base64'))
  expect(frame).toMatchObject({ seqId: 2n ** 63n, logId: 300n, service: 7, method: 1, logIdNew: 'ü' })
  expect(frame.headers).toEqual({ type: 'event', message_id: 'm', sum: '1', seq: '0', biz_rt: '-1' })
  expect(Buffer.from(writeFrame(frame)).toString('base64')).toBe(written)
  expect(() => readFrame(Buffer.from(written, 'base64').subarray(0, 30))).toThrow('damaged')
})

const textOf = ({ content }: { content: Record<string, unknown> }): string =>
  (content as { zh_cn: { content: { text: string }[][] } }).zh_cn.content[0]![0]!.text

it('lets its answer grow in a card, and shows at the question how it is doing', async () => {
  const { feishu, server, untilSent } = await testFeishu(['oc_1'])
  const text = Array.from({ length: 900 }, (_, index) => `word${index}`).join(' ')
  const until = vi.waitFor(() => {
    expect(feishu.cards.get('card_1')?.texts.length).toBeGreaterThan(0)
    expect([...feishu.reactions.values()]).toEqual([{ message: question, emoji: 'Typing' }])
  })
  server.reply = { text, hold: { after: 50, until } }
  const question = feishu.write('oc_1', 'text', { text: '@_user_1 Tell me everything' })
  await untilSent(Math.ceil(text.length / 4000))
  const [card, ...others] = feishu.sent
  expect(card).toEqual({
    chat: 'oc_1',
    type: 'interactive',
    content: { type: 'card', data: { card_id: 'card_1' } },
  })
  const { texts, isStreaming } = feishu.cards.get('card_1')!
  expect(isStreaming).toBe(false)
  expect([texts.at(-1), ...others.map(textOf)].join(' ')).toBe(text)
  await vi.waitFor(() => expect([...feishu.reactions.values()]).toEqual([{ message: question, emoji: 'OK' }]))
})

it('takes pictures and files in and sends them out, and says what it could not have', async () => {
  const { feishu, server, untilSent, workspace, asked, manager, channel } = await testFeishu(['oc_1'])
  feishu.addFile('f', Buffer.from('Low tide at six'))
  writeFileSync(path.join(workspace, 'answer.txt'), 'High tide at noon')
  const input = { file_path: 'answer.txt' }
  server.next({ toolCalls: [{ name: 'mcp__zentri-tools__notify', input }] }, 'Sent')
  feishu.write('oc_1', 'file', { file_key: 'f', file_name: 'tides.txt' })
  feishu.write('oc_1', 'post', {
    title: 'The beach',
    content: [
      [
        { tag: 'text', text: 'Is it ', style: [] },
        { tag: 'text', text: 'warm', style: ['bold'] },
        { tag: 'a', href: 'https://example.com/', text: ' there' },
        { tag: 'at', user_id: '@_user_1', text: '@bot' },
      ],
      [{ tag: 'img', image_key: 'gone' }],
    ],
  })
  feishu.write('oc_1', 'sticker', { file_key: 'f' })
  await untilSent(2)
  expect(feishu.uploads).toEqual([{ name: 'answer.txt', content: 'High tide at noon' }])
  expect(feishu.sent[0]).toEqual({ chat: 'oc_1', type: 'file', content: { file_key: 'file_1' } })
  expect(asked()).toContain('The beach\\nIs it warm[ there](https://example.com/)')
  expect(asked()).toContain('[Image — download failed]')
  expect(manager.getChannelLogs(channel.id).map(({ message }) => message)).toContainEqual(
    expect.stringContaining('"sticker"'),
  )
  const [, file] = /- (\.zentri-studio\/channel-files\/[^\\"]+tides\.txt)/.exec(asked())!
  expect(readFileSync(path.join(workspace, file!), 'utf8')).toBe('Low tide at six')
})

it('answers once what comes again after the connection was lost', async () => {
  const { feishu, server, manager, channel, untilSent } = await testFeishu(['oc_1'])
  timing.stableAfterMs = 0
  server.reply = 'Once'
  for (let round = 0; round < 50; round += 1) {
    const { length } = feishu.requests
    feishu.breakLine()
    if (round === 25) feishu.write('oc_1', 'text', { text: 'Are you there?' })
    await vi.waitFor(
      () => {
        expect(feishu.requests.length).toBeGreaterThan(length)
        expect(manager.getAdapter(channel.id)?.connected).toBe(true)
      },
      { interval: 2 },
    )
  }
  await untilSent(1)
  expect(feishu.mostSockets).toBe(1)
  feishu.write('oc_1', 'text', { text: '/help' })
  await untilSent(2)
  expect(feishu.sent).toHaveLength(2)
})

it('shows a code to whoever has no app yet, and connects by itself once they have confirmed', async () => {
  const feishu = await playPlatform(startFeishu, ...HOSTS)
  const { manager, agentId } = await testChannels()
  const ask = await askToolServer(createToolServer('test', [createConfigTool(agentId)]))
  const answer = await ask('config', { action: 'add_channel', type: 'feishu' })
  expect(answer).toContain('Display this QR code for the user to scan')
  const [channel] = agentChannelService.listChannels({ agentId }) as [AgentChannel]
  expect(manager.getSignIn(channel.id)?.url).toBe('https://example.com/scan?code=d')
  feishu.registration = { error: 'expired_token' }
  await vi.waitFor(() => expect(manager.getSignIn(channel.id)?.status).toBe('expired'))
  expect(manager.getChannelLogs(channel.id).at(-1)?.message).toContain('expired')

  feishu.registration = { error: 'authorization_pending' }
  const code = manager.waitForQrUrl(channel.id)
  await manager.syncChannel(channel.id)
  await code
  // What somebody changes meanwhile stays.
  agentChannelService.updateChannel(channel.id, { name: 'Work' })
  feishu.registration = {
    client_id: feishu.appId,
    client_secret: feishu.appSecret,
    user_info: { open_id: 'ou_ada', tenant_brand: 'lark' },
  }
  await vi.waitFor(() => expect(manager.getAdapter(channel.id)?.connected).toBe(true))
  const { name, config } = agentChannelService.getChannel(channel.id)!
  expect(name).toBe('Work')
  expect(config).toMatchObject({ app_id: feishu.appId, app_secret: feishu.appSecret, domain: 'lark' })
  expect(manager.getSignIn(channel.id)).toEqual({ channelId: channel.id, status: 'confirmed' })
  const reconnected = await ask('config', { action: 'reconnect_channel', channel_id: channel.id })
  expect(reconnected).toContain('reconnected')
  expect(feishu.mostSockets).toBe(1)

  agentChannelService.updateChannel(channel.id, { config: { app_secret: 'wrong' } })
  await vi.waitFor(() =>
    expect(manager.getChannelLogs(channel.id).at(-1)?.message).toContain('does not accept'),
  )
})

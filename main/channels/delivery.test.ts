import { expect, it, onTestFinished } from 'vitest'

import type { ChannelConfig, ChannelType } from '@shared/data/channel'

import { startDiscord } from '@tests/chatPlatforms/discord'
import { startFeishu } from '@tests/chatPlatforms/feishu'
import { startQQ } from '@tests/chatPlatforms/qq'
import { startSlack } from '@tests/chatPlatforms/slack'
import { playPlatform } from '@tests/support/testChannels'

import { createAdapter } from './adapters'
import type { ChannelHost, ChannelOf } from './ChannelAdapter'
import { timing } from './timing'

const host: ChannelHost = { emit: () => {}, untilListening: async () => {}, isNew: () => true }

const platforms = {
  discord: async () => {
    const platform = await playPlatform(startDiscord, 'DISCORD_API_URL')
    return { platform, chat: 'channel:1', config: { bot_token: platform.token } }
  },
  slack: async () => {
    const platform = await playPlatform(startSlack, 'SLACK_API_URL')
    return { platform, chat: 'C1', config: { bot_token: platform.botToken } }
  },
  feishu: async () => {
    const platform = await playPlatform(startFeishu, 'FEISHU_API_URL')
    const { appId: app_id, appSecret: app_secret } = platform
    return { platform, chat: 'oc_1', config: { app_id, app_secret, domain: 'feishu' } }
  },
  qq: async () => {
    const platform = await playPlatform(startQQ, 'QQ_API_URL', 'QQ_TOKEN_URL')
    const { appId: app_id, clientSecret: client_secret } = platform
    return { platform, chat: 'c2c:ada', config: { app_id, client_secret } }
  },
}

it.each(Object.keys(platforms) as (keyof typeof platforms)[])(
  'says everything once on %s, though it does not hear that it was taken',
  async (type) => {
    const usual = { ...timing }
    onTestFinished(() => void Object.assign(timing, usual))
    Object.assign(timing, { reconnectMs: [1], gatherMs: 1, betweenPiecesMs: 1 })
    const { platform, chat, config } = await platforms[type]()
    const channel = { id: 'c', agentId: 'a', type, config: config as unknown as ChannelConfig }
    const adapter = await createAdapter(channel as ChannelOf<ChannelType>, host)
    const options = { replyToMessageId: 'question' }
    await adapter.sendMessage(chat, 'One', options)
    platform.losses.push('gateway', 'line')
    await adapter.sendMessage(chat, 'Two', options)
    expect(platform.sent).toHaveLength(2)

    const reply = adapter.openReply(chat, options)
    platform.losses.push('line', 'gateway')
    reply.update(() => 'Thr')
    if (type !== 'qq') await expect.poll(() => platform.sent).toHaveLength(3)
    platform.losses.push('gateway', 'line')
    await reply.finish('Three')
    expect(platform.sent).toHaveLength(3)
    expect(platform.losses).toEqual([])
  },
)

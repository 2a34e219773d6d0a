import type { AgentChannel } from '@shared/data/channel'

import i18n from '@renderer/i18n'
import { labelled } from '@renderer/i18n/formats'

/** A channel in one line. Its keys are masked already where channels are listed. */
export function getChannelSummary({ config }: Pick<AgentChannel, 'config'>): string {
  switch (config.type) {
    case 'feishu': {
      const domain = config.domain === 'lark' ? 'domainLark' : 'domainFeishu'
      return join(truncateId(config.app_id), i18n.t(`agent.channels.feishu.${domain}`))
    }
    case 'telegram':
      return join(
        describe('telegram.botToken', truncateId(config.bot_token)),
        describe('telegram.chatIds', config.allowed_chat_ids.length),
      )
    case 'qq':
      return join(truncateId(config.app_id), describe('qq.chatIds', config.allowed_chat_ids.length))
    case 'discord':
    case 'slack':
      return join(
        describe(`${config.type}.botToken`, truncateId(config.bot_token)),
        describe(`${config.type}.channelIds`, config.allowed_channel_ids.length),
      )
    case 'wechat':
      return ''
  }
}

const join = (...parts: string[]): string => parts.filter(Boolean).join(' · ')
const describe = (label: string, value: string | number): string =>
  value ? labelled(i18n.t(`agent.channels.${label}`), value) : ''

/** Never a whole one. */
const truncateId = (id: string): string =>
  id.length > 12 ? `${id.slice(0, 4)}…${id.slice(-4)}` : id && `${id.slice(0, 4)}…`

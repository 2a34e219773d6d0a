import type { AgentChannel } from '@shared/data/channel'

/** A channel in one line. Its keys are masked already where channels are listed. */
export function getChannelSummary({ config }: Pick<AgentChannel, 'config'>): string {
  switch (config.type) {
    case 'feishu':
      return join(
        truncateId(config.app_id),
        config.domain === 'lark' ? 'Lark (International)' : 'Feishu (China)',
      )
    case 'telegram':
      return join(describeToken(config.bot_token), count(config.allowed_chat_ids, 'chat'))
    case 'qq':
      return join(truncateId(config.app_id), count(config.allowed_chat_ids, 'chat'))
    case 'discord':
    case 'slack':
      return join(describeToken(config.bot_token), count(config.allowed_channel_ids, 'channel'))
    case 'wechat':
      return ''
  }
}

const join = (...parts: string[]): string => parts.filter(Boolean).join(' · ')
const describeToken = (token: string): string => (token ? `Token: ${truncateId(token)}` : '')
const count = (ids: readonly string[], what: string): string =>
  ids.length > 0 ? `${ids.length} ${what} IDs` : ''

/** Never a whole one. */
const truncateId = (id: string): string =>
  id.length > 12 ? `${id.slice(0, 4)}…${id.slice(-4)}` : id && `${id.slice(0, 4)}…`

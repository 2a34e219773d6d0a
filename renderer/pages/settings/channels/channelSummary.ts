import {
  type AgentChannel,
  chatPlatforms,
  getAllowedChats,
  getBotKey,
  signsInByCode,
} from '@shared/data/channel'

import i18n from '@renderer/i18n'
import { labelled } from '@renderer/i18n/formats'

import { FEISHU_DOMAINS } from './feishuDomains'
import { platformForms } from './platforms'

/** A channel in one line: its bot and how many may talk to it. Its keys are masked already where channels are listed. */
export function getChannelSummary({ config }: Pick<AgentChannel, 'config'>): string {
  const { type } = config
  const { credentials, allowList } = platformForms[type]
  const { bot, secrets = [] } = chatPlatforms[type]
  const key = truncateId(getBotKey(config))
  const label = credentials.find((credential) => credential.key === bot)?.labelKey
  const count = signsInByCode(type) ? 0 : getAllowedChats(config).length
  return [
    key && label && bot && secrets.includes(bot) ? labelled(i18n.t(label), key) : key,
    config.type === 'feishu' && i18n.t(FEISHU_DOMAINS[config.domain ?? 'feishu']),
    count > 0 && labelled(i18n.t(allowList.labelKey), count),
  ]
    .filter(Boolean)
    .join(' · ')
}

/** Never a whole one. */
const truncateId = (id: string): string =>
  id.length > 12 ? `${id.slice(0, 4)}…${id.slice(-4)}` : id && `${id.slice(0, 4)}…`

import type { ChannelType } from '@shared/data/channel'
import {
  BirdIcon,
  FeatherIcon,
  Gamepad2Icon,
  HashIcon,
  MessagesSquareIcon,
  type LucideIcon,
  SendIcon,
} from 'lucide-react'
import type { ComponentType } from 'react'

import type { ChannelFormProps } from './ChannelForm'
import { ChannelSignInCode } from './ChannelSignInCode'
import { FeishuDomainSelector } from './FeishuDomainSelector'

/** What the settings ask for a channel of one platform. Texts are keys. */
export interface Platform {
  type: ChannelType
  icon: LucideIcon
  /** What a new channel needs besides empty credentials. */
  initialConfig?: Record<string, unknown>
  credentials: readonly {
    key: string
    label: string
    placeholder: string
    isSecret?: boolean
    help?: string
  }[]
  allowList: {
    /** In the configuration. */
    key: 'allowed_chat_ids' | 'allowed_channel_ids'
    label: string
    placeholder: string
    hint: string
    /** What else there is to know of the platform's chats. */
    moreHints?: readonly string[]
  }
  /** What isn't a text, above the rest: a choice, or a code to scan. */
  extras?: readonly ComponentType<ChannelFormProps>[]
}

/** In the order of the menu. Their names are the texts "agent.channels.<type>.title". */
export const platforms: readonly Platform[] = [
  {
    type: 'telegram',
    icon: SendIcon,
    credentials: [
      {
        key: 'bot_token',
        label: 'agent.channels.telegram.botToken',
        placeholder: 'agent.channels.telegram.botTokenPlaceholder',
        isSecret: true,
      },
    ],
    allowList: {
      key: 'allowed_chat_ids',
      label: 'agent.channels.telegram.chatIds',
      placeholder: 'agent.channels.telegram.chatIdsPlaceholder',
      hint: 'agent.channels.telegram.chatIdsHint',
    },
  },
  {
    type: 'feishu',
    icon: FeatherIcon,
    initialConfig: { domain: 'feishu' },
    credentials: [
      {
        key: 'app_id',
        label: 'agent.channels.feishu.appId',
        placeholder: 'agent.channels.feishu.appIdPlaceholder',
      },
      {
        key: 'app_secret',
        label: 'agent.channels.feishu.appSecret',
        placeholder: 'agent.channels.feishu.appSecretPlaceholder',
        isSecret: true,
      },
      {
        key: 'encrypt_key',
        label: 'agent.channels.feishu.encryptKey',
        placeholder: 'agent.channels.feishu.optionalPlaceholder',
        isSecret: true,
      },
      {
        key: 'verification_token',
        label: 'agent.channels.feishu.verificationToken',
        placeholder: 'agent.channels.feishu.optionalPlaceholder',
        isSecret: true,
      },
    ],
    allowList: {
      key: 'allowed_chat_ids',
      label: 'agent.channels.feishu.chatIds',
      placeholder: 'agent.channels.feishu.chatIdsPlaceholder',
      hint: 'agent.channels.feishu.chatIdsHint',
      moreHints: ['agent.channels.feishu.whoamiTip'],
    },
    extras: [ChannelSignInCode, FeishuDomainSelector],
  },
  {
    type: 'qq',
    icon: BirdIcon,
    credentials: [
      { key: 'app_id', label: 'agent.channels.qq.appId', placeholder: 'agent.channels.qq.appIdPlaceholder' },
      {
        key: 'client_secret',
        label: 'agent.channels.qq.clientSecret',
        placeholder: 'agent.channels.qq.clientSecretPlaceholder',
        isSecret: true,
      },
    ],
    allowList: {
      key: 'allowed_chat_ids',
      label: 'agent.channels.qq.chatIds',
      placeholder: 'agent.channels.qq.chatIdsPlaceholder',
      hint: 'agent.channels.qq.chatIdsHint',
      moreHints: ['agent.channels.qq.whoamiTip', 'agent.channels.qq.groupsTip'],
    },
  },
  {
    type: 'wechat',
    icon: MessagesSquareIcon,
    credentials: [],
    allowList: {
      key: 'allowed_chat_ids',
      label: 'agent.channels.wechat.chatIds',
      placeholder: 'agent.channels.wechat.chatIdsPlaceholder',
      hint: 'agent.channels.wechat.chatIdsHint',
      moreHints: ['agent.channels.wechat.whoamiTip'],
    },
    extras: [ChannelSignInCode],
  },
  {
    type: 'discord',
    icon: Gamepad2Icon,
    credentials: [
      {
        key: 'bot_token',
        label: 'agent.channels.discord.botToken',
        placeholder: 'agent.channels.discord.botTokenPlaceholder',
        isSecret: true,
      },
    ],
    allowList: {
      key: 'allowed_channel_ids',
      label: 'agent.channels.discord.channelIds',
      placeholder: 'agent.channels.discord.channelIdsPlaceholder',
      hint: 'agent.channels.discord.channelIdsHint',
      moreHints: ['agent.channels.discord.whoamiTip'],
    },
  },
  {
    type: 'slack',
    icon: HashIcon,
    credentials: [
      {
        key: 'bot_token',
        label: 'agent.channels.slack.botToken',
        placeholder: 'agent.channels.slack.botTokenPlaceholder',
        isSecret: true,
      },
      {
        key: 'app_token',
        label: 'agent.channels.slack.appToken',
        placeholder: 'agent.channels.slack.appTokenPlaceholder',
        isSecret: true,
        help: 'agent.channels.slack.appHelp',
      },
    ],
    allowList: {
      key: 'allowed_channel_ids',
      label: 'agent.channels.slack.channelIds',
      placeholder: 'agent.channels.slack.channelIdsPlaceholder',
      hint: 'agent.channels.slack.channelIdsHint',
      moreHints: ['agent.channels.slack.whoamiTip'],
    },
  },
]

import type { ChannelConfigField, ChannelType, SignInChannelType } from '@shared/data/channel'
import type { ComponentType } from 'react'

import type { ChannelFormProps } from './ChannelForm'
import { FeishuDomainSelector } from './FeishuDomainSelector'

/** What the settings ask for a channel of one platform; `shared/data/channel/platforms.ts` says what that means. */
interface PlatformForm {
  titleKey: string
  credentials: readonly {
    /** In the configuration. */
    key: ChannelConfigField
    labelKey: string
    placeholderKey: string
    helpKey?: string
  }[]
  allowList: {
    labelKey: string
    placeholderKey: string
    hintKey: string
    /** What else there is to know of the platform's chats. */
    moreHintKeys?: readonly string[]
  }
  /** Choices above the rest. */
  extras?: readonly ComponentType<ChannelFormProps>[]
}

type PlatformForms = Readonly<Record<ChannelType, PlatformForm>> & {
  /** Above the code that the person scans. */
  readonly [Type in SignInChannelType]: { scanKey: string }
}

export const platformForms: PlatformForms = {
  telegram: {
    titleKey: 'agent.channels.telegram.title',
    credentials: [
      {
        key: 'bot_token',
        labelKey: 'agent.channels.telegram.botToken',
        placeholderKey: 'agent.channels.telegram.botTokenPlaceholder',
      },
    ],
    allowList: {
      labelKey: 'agent.channels.telegram.chatIds',
      placeholderKey: 'agent.channels.telegram.chatIdsPlaceholder',
      hintKey: 'agent.channels.telegram.chatIdsHint',
    },
  },
  feishu: {
    titleKey: 'agent.channels.feishu.title',
    scanKey: 'agent.channels.feishu.scan',
    credentials: [
      {
        key: 'app_id',
        labelKey: 'agent.channels.feishu.appId',
        placeholderKey: 'agent.channels.feishu.appIdPlaceholder',
      },
      {
        key: 'app_secret',
        labelKey: 'agent.channels.feishu.appSecret',
        placeholderKey: 'agent.channels.feishu.appSecretPlaceholder',
      },
      {
        key: 'encrypt_key',
        labelKey: 'agent.channels.feishu.encryptKey',
        placeholderKey: 'agent.channels.feishu.optionalPlaceholder',
      },
      {
        key: 'verification_token',
        labelKey: 'agent.channels.feishu.verificationToken',
        placeholderKey: 'agent.channels.feishu.optionalPlaceholder',
      },
    ],
    allowList: {
      labelKey: 'agent.channels.feishu.chatIds',
      placeholderKey: 'agent.channels.feishu.chatIdsPlaceholder',
      hintKey: 'agent.channels.feishu.chatIdsHint',
      moreHintKeys: ['agent.channels.feishu.whoamiTip'],
    },
    extras: [FeishuDomainSelector],
  },
  qq: {
    titleKey: 'agent.channels.qq.title',
    credentials: [
      {
        key: 'app_id',
        labelKey: 'agent.channels.qq.appId',
        placeholderKey: 'agent.channels.qq.appIdPlaceholder',
      },
      {
        key: 'client_secret',
        labelKey: 'agent.channels.qq.clientSecret',
        placeholderKey: 'agent.channels.qq.clientSecretPlaceholder',
      },
    ],
    allowList: {
      labelKey: 'agent.channels.qq.chatIds',
      placeholderKey: 'agent.channels.qq.chatIdsPlaceholder',
      hintKey: 'agent.channels.qq.chatIdsHint',
      moreHintKeys: ['agent.channels.qq.whoamiTip', 'agent.channels.qq.groupsTip'],
    },
  },
  wechat: {
    titleKey: 'agent.channels.wechat.title',
    scanKey: 'agent.channels.wechat.scan',
    credentials: [],
    allowList: {
      labelKey: 'agent.channels.wechat.chatIds',
      placeholderKey: 'agent.channels.wechat.chatIdsPlaceholder',
      hintKey: 'agent.channels.wechat.chatIdsHint',
      moreHintKeys: ['agent.channels.wechat.whoamiTip'],
    },
  },
  discord: {
    titleKey: 'agent.channels.discord.title',
    credentials: [
      {
        key: 'bot_token',
        labelKey: 'agent.channels.discord.botToken',
        placeholderKey: 'agent.channels.discord.botTokenPlaceholder',
      },
    ],
    allowList: {
      labelKey: 'agent.channels.discord.channelIds',
      placeholderKey: 'agent.channels.discord.channelIdsPlaceholder',
      hintKey: 'agent.channels.discord.channelIdsHint',
      moreHintKeys: ['agent.channels.discord.whoamiTip'],
    },
  },
  slack: {
    titleKey: 'agent.channels.slack.title',
    credentials: [
      {
        key: 'bot_token',
        labelKey: 'agent.channels.slack.botToken',
        placeholderKey: 'agent.channels.slack.botTokenPlaceholder',
      },
      {
        key: 'app_token',
        labelKey: 'agent.channels.slack.appToken',
        placeholderKey: 'agent.channels.slack.appTokenPlaceholder',
        helpKey: 'agent.channels.slack.appHelp',
      },
    ],
    allowList: {
      labelKey: 'agent.channels.slack.channelIds',
      placeholderKey: 'agent.channels.slack.channelIdsPlaceholder',
      hintKey: 'agent.channels.slack.channelIdsHint',
      moreHintKeys: ['agent.channels.slack.whoamiTip'],
    },
  },
}

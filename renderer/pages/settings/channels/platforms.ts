import type { ChannelType } from '@shared/data/agentChannel'
import { BirdIcon, type LucideIcon, SendIcon } from 'lucide-react'
import type { ComponentType } from 'react'

import type { ChannelFormProps } from './ChannelForm'

/** What the settings ask for a channel of one platform. Texts are keys. */
export interface Platform {
  type: ChannelType
  icon: LucideIcon
  /** What a new channel needs besides empty credentials. */
  initialConfig?: Record<string, unknown>
  credentials: readonly { key: string; label: string; placeholder: string; isSecret?: boolean }[]
  allowList: {
    /** In the configuration. */
    key: 'allowed_chat_ids' | 'allowed_channel_ids'
    label: string
    placeholder: string
    hint: string
    /** A second line of help. */
    extraHint?: string
  }
  /** What isn't a text, above the rest: a choice, or a code to scan. */
  Extra?: ComponentType<ChannelFormProps>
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
      extraHint: 'agent.channels.qq.whoamiTip',
    },
  },
]

import type { ChannelType } from '@shared/data/channel'
import {
  FeatherIcon,
  Gamepad2Icon,
  HashIcon,
  type LucideIcon,
  MessageCircleIcon,
  MessagesSquareIcon,
  SendIcon,
} from 'lucide-react'

export const CHANNEL_TYPE_ICONS: Readonly<Record<ChannelType, LucideIcon>> = {
  telegram: SendIcon,
  feishu: FeatherIcon,
  qq: MessageCircleIcon,
  wechat: MessagesSquareIcon,
  discord: Gamepad2Icon,
  slack: HashIcon,
}

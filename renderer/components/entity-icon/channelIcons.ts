import type { ChannelType } from '@shared/data/channel'
import {
  BirdIcon,
  FeatherIcon,
  Gamepad2Icon,
  HashIcon,
  type LucideIcon,
  MessagesSquareIcon,
  SendIcon,
} from 'lucide-react'

export const CHANNEL_TYPE_ICONS: Readonly<Record<ChannelType, LucideIcon>> = {
  telegram: SendIcon,
  feishu: FeatherIcon,
  qq: BirdIcon,
  wechat: MessagesSquareIcon,
  discord: Gamepad2Icon,
  slack: HashIcon,
}

import type { ChannelType } from '@shared/data/channel'

import type { ChannelAdapter, ChannelHost, ChannelOf } from '../ChannelAdapter'

type AdapterClass<Type extends ChannelType> = new (
  channel: ChannelOf<Type>,
  host: ChannelHost,
) => ChannelAdapter<Type>

/** Every platform on which agents answer. It is loaded when the first channel needs it. */
const ADAPTERS: { readonly [Type in ChannelType]: () => Promise<AdapterClass<Type>> } = {
  feishu: async () => (await import('./feishu/FeishuAdapter')).FeishuAdapter,
  qq: async () => (await import('./qq/QQAdapter')).QQAdapter,
  discord: async () => (await import('./discord/DiscordAdapter')).DiscordAdapter,
  slack: async () => (await import('./slack/SlackAdapter')).SlackAdapter,
  telegram: async () => (await import('./telegram/TelegramAdapter')).TelegramAdapter,
  wechat: async () => (await import('./wechat/WeChatAdapter')).WeChatAdapter,
}

export async function createAdapter(
  channel: ChannelOf<ChannelType>,
  host: ChannelHost,
): Promise<ChannelAdapter> {
  const load = ADAPTERS[channel.type] as () => Promise<AdapterClass<ChannelType>>
  const Adapter = await load()
  return new Adapter(channel, host)
}

import { z } from 'zod'

const allowList = z.array(z.string()).default([])

const TelegramChannelConfigSchema = z.object({
  type: z.literal('telegram'),
  bot_token: z.string(),
  allowed_chat_ids: allowList,
})

export const FeishuDomainSchema = z.enum(['feishu', 'lark'])
export const FeishuChannelConfigSchema = z.object({
  type: z.literal('feishu'),
  /** Without an app the person makes one, by a code that they scan. */
  app_id: z.string().default(''),
  app_secret: z.string().default(''),
  encrypt_key: z.string().default(''),
  verification_token: z.string().default(''),
  allowed_chat_ids: allowList,
  domain: FeishuDomainSchema.default('feishu'),
})

const QQChannelConfigSchema = z.object({
  type: z.literal('qq'),
  app_id: z.string(),
  client_secret: z.string(),
  allowed_chat_ids: allowList,
})

const WeChatChannelConfigSchema = z.object({
  type: z.literal('wechat'),
  allowed_chat_ids: allowList,
})

const DiscordChannelConfigSchema = z.object({
  type: z.literal('discord'),
  bot_token: z.string(),
  allowed_channel_ids: allowList,
})

const SlackChannelConfigSchema = z.object({
  type: z.literal('slack'),
  bot_token: z.string(),
  app_token: z.string(),
  allowed_channel_ids: allowList,
})

/** How a channel reaches its platform, and who may talk to the bot there. */
export const ChannelConfigSchema = z.discriminatedUnion('type', [
  TelegramChannelConfigSchema,
  FeishuChannelConfigSchema,
  QQChannelConfigSchema,
  WeChatChannelConfigSchema,
  DiscordChannelConfigSchema,
  SlackChannelConfigSchema,
])
export type ChannelConfig = z.infer<typeof ChannelConfigSchema>

/** The members of a configuration that nobody may see who doesn't edit them. */
export const CHANNEL_SECRET_KEYS = [
  'bot_token',
  'app_token',
  'app_secret',
  'client_secret',
  'encrypt_key',
  'verification_token',
] as const

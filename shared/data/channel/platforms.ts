import { z } from 'zod'

interface PlatformFacts<Field> {
  /** Display name of the platform. */
  name: string
  /** Field with the chats that may talk to the bot. */
  chats: Field
  /** Field that identifies the bot: another value means another bot. */
  bot?: Field
  /** Fields that are masked outside the page that edits the channel. */
  secrets?: readonly Field[]
  /** Whether users sign in by scanning a QR code with their phone. */
  signsInByCode?: boolean
}

/** Defines a platform by the fields of its configuration and the facts about them. */
const platform = <Fields extends z.ZodRawShape, const Facts extends PlatformFacts<keyof Fields & string>>(
  fields: Fields,
  facts: Facts,
) => ({ fields, ...facts })

const text = z.string()
const ids = z.array(text).default([])

export const FeishuDomainSchema = z.enum(['feishu', 'lark'])

/** Every platform on which agents answer. */
const rows = {
  telegram: platform(
    { bot_token: text, allowed_chat_ids: ids },
    { name: 'Telegram', chats: 'allowed_chat_ids', bot: 'bot_token', secrets: ['bot_token'] },
  ),
  feishu: platform(
    {
      // Empty when the user has no app yet; signing in by QR code creates one.
      app_id: text.default(''),
      app_secret: text.default(''),
      encrypt_key: text.default(''),
      verification_token: text.default(''),
      allowed_chat_ids: ids,
      domain: FeishuDomainSchema.default('feishu'),
    },
    {
      name: 'Feishu',
      chats: 'allowed_chat_ids',
      bot: 'app_id',
      secrets: ['app_secret', 'encrypt_key', 'verification_token'],
      signsInByCode: true,
    },
  ),
  qq: platform(
    { app_id: text, client_secret: text, allowed_chat_ids: ids },
    { name: 'QQ', chats: 'allowed_chat_ids', bot: 'app_id', secrets: ['client_secret'] },
  ),
  wechat: platform(
    { allowed_chat_ids: ids },
    { name: 'WeChat', chats: 'allowed_chat_ids', signsInByCode: true },
  ),
  discord: platform(
    { bot_token: text, allowed_channel_ids: ids },
    { name: 'Discord', chats: 'allowed_channel_ids', bot: 'bot_token', secrets: ['bot_token'] },
  ),
  slack: platform(
    { bot_token: text, app_token: text, allowed_channel_ids: ids },
    { name: 'Slack', chats: 'allowed_channel_ids', bot: 'bot_token', secrets: ['bot_token', 'app_token'] },
  ),
}

type Rows = typeof rows
export type ChannelType = keyof Rows
export type SignInChannelType = {
  [Type in ChannelType]: Rows[Type] extends { signsInByCode: true } ? Type : never
}[ChannelType]
export type ChannelConfigField = { [Type in ChannelType]: keyof Rows[Type]['fields'] & string }[ChannelType]

/** How a channel reaches its platform, and who may talk to the bot there. */
export type ChannelConfig = {
  [Type in ChannelType]: { type: Type } & z.infer<z.ZodObject<Rows[Type]['fields']>>
}[ChannelType]

export interface ChatPlatform extends PlatformFacts<ChannelConfigField> {
  fields: Readonly<Record<string, z.ZodType>>
}
export const chatPlatforms: Readonly<Record<ChannelType, ChatPlatform>> = rows

export const CHANNEL_TYPES = Object.keys(rows) as [ChannelType, ...ChannelType[]]
export const ChannelTypeSchema = z.enum(CHANNEL_TYPES)

export const CHANNEL_SECRET_KEYS: readonly ChannelConfigField[] = [
  ...new Set(Object.values(chatPlatforms).flatMap(({ secrets = [] }) => secrets)),
]

/** Validates the configuration of a channel and drops fields of other platforms. */
export const ChannelConfigSchema = z.discriminatedUnion(
  'type',
  CHANNEL_TYPES.map((type) => z.object({ type: z.literal(type), ...chatPlatforms[type].fields })) as [
    z.ZodObject<{ type: z.ZodLiteral<ChannelType> }>,
  ],
) as unknown as z.ZodType<ChannelConfig>

const read = (config: ChannelConfig, field: ChannelConfigField | undefined): unknown =>
  field && (config as Partial<Record<ChannelConfigField, unknown>>)[field]

/** Ids of the chats that may talk to the bot. */
export const getAllowedChats = (config: ChannelConfig): readonly string[] =>
  (read(config, chatPlatforms[config.type].chats) ?? []) as readonly string[]

/** Identifies the bot among those of its platform; "" when its field is empty. */
export const getBotKey = (config: ChannelConfig): string =>
  (read(config, chatPlatforms[config.type].bot) ?? '') as string

export const signsInByCode = (type: ChannelType): type is SignInChannelType =>
  chatPlatforms[type].signsInByCode === true

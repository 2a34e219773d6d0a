import { z } from 'zod'

export const MessageType = { USER: 1, BOT: 2 } as const
export const MessageState = { NEW: 0, GENERATING: 1, FINISH: 2 } as const
export const MessageItemType = { TEXT: 1, IMAGE: 2, VOICE: 3, FILE: 4, VIDEO: 5 } as const

const text = z.string().optional()

const MediaSchema = z.looseObject({ encrypt_query_param: text, full_url: text, aes_key: text })
export type WeixinMedia = z.infer<typeof MediaSchema>

const ItemSchema = z.looseObject({
  type: z.number(),
  text_item: z.looseObject({ text }).optional(),
  image_item: z.looseObject({ media: MediaSchema.optional(), aeskey: text }).optional(),
  voice_item: z.looseObject({ text }).optional(),
  file_item: z.looseObject({ media: MediaSchema.optional(), file_name: text }).optional(),
})
export type WeixinItem = z.infer<typeof ItemSchema>

export const MessageSchema = z.looseObject({
  message_id: z.number(),
  from_user_id: z.string(),
  to_user_id: z.string(),
  client_id: z.string(),
  message_type: z.number(),
  context_token: z.string(),
  item_list: z.array(ItemSchema),
})

/** Each message is looked at by itself, so that a strange one doesn't hold up the others. */
export const UpdatesSchema = z.looseObject({
  msgs: z.array(z.unknown()).default([]),
  get_updates_buf: z.string().default(''),
})

export const QrCodeSchema = z.looseObject({ qrcode: z.string(), qrcode_img_content: z.string() })

export const QrStatusSchema = z.looseObject({
  /** New ones come up now and then. */
  status: z.string(),
  bot_token: text,
  ilink_bot_id: text,
  ilink_user_id: text,
  baseurl: text,
  redirect_host: text,
})

export const ConfigSchema = z.looseObject({ typing_ticket: text })
/** One of them says where to. */
export const UploadSchema = z.looseObject({ upload_param: text, upload_full_url: text })

export const LoginSchema = z.object({
  token: z.string(),
  /** Where this account is served. */
  baseUrl: z.string(),
  accountId: z.string(),
  /** Who has scanned the code. */
  userId: z.string(),
})
export type WeixinLogin = z.infer<typeof LoginSchema>

export interface OutgoingMessage {
  from_user_id: ''
  to_user_id: string
  client_id: string
  message_type: number
  message_state: number
  /** The latest that the addressee's messages have brought. */
  context_token: string
  item_list: Record<string, unknown>[]
}

/** What the agent reads of a message; pictures and files come beside it. */
export const extractText = (items: readonly WeixinItem[]): string =>
  items.map(describeItem).filter(Boolean).join('\n')

function describeItem({ type, text_item, voice_item }: WeixinItem): string | undefined {
  if (type === MessageItemType.TEXT) return text_item?.text
  if (type === MessageItemType.VOICE) return voice_item?.text || '[voice]'
  return type === MessageItemType.VIDEO ? '[video]' : undefined
}

export interface QQMessage {
  id: string
  content?: string
  author?: {
    id?: string
    username?: string
    /** How people are called outside of guilds: another name in each bot's eyes. */
    user_openid?: string
    member_openid?: string
  }
  group_openid?: string
  guild_id?: string
  channel_id?: string
  attachments?: { url?: string; filename?: string; size?: number; content_type?: string }[]
}

/** The chat that a message belongs to is named as its answers are addressed. */
const CHATS: Record<string, (message: QQMessage) => readonly [kind: string, id: string | undefined]> = {
  C2C_MESSAGE_CREATE: ({ author }) => ['c2c', author?.user_openid],
  GROUP_AT_MESSAGE_CREATE: ({ group_openid }) => ['group', group_openid],
  AT_MESSAGE_CREATE: ({ channel_id }) => ['channel', channel_id],
  DIRECT_MESSAGE_CREATE: ({ guild_id }) => ['dm', guild_id],
}

/** Nothing for events that are no messages. */
export function describeMessage(event: string | undefined, message: QQMessage) {
  const [kind, id] = CHATS[event ?? '']?.(message) ?? []
  if (!id) return undefined
  const { user_openid, member_openid, id: authorId = '', username = '' } = message.author ?? {}
  return { chatId: `${kind}:${id}`, userId: user_openid ?? member_openid ?? authorId, userName: username }
}

/** What may follow the name of a site. People write Chinese right after it. */
const REST = String.raw`[\w./?#%&=:~+@!$*,;-]*`
const ENDINGS = 'com|net|org|info|edu|gov|cn|io|ai|app|dev|co|me|cc|tv|top|xyz|example'

/** What looks like a web address, the surest first: names of files look like sites, too. */
const ADDRESSES = [
  new RegExp(String.raw`\b(?:https?://|www\.)${REST}`, 'gi'),
  new RegExp(String.raw`(?:[\w.+-]+@)?(?:[\w-]+\.)+(?:${ENDINGS})\b(?:[:/]${REST})?`, 'gi'),
  /(?:[\w-]+\.)+[a-z]{2,}\b/gi,
]

/** A message without the web addresses in it, from the least change to the greatest. Links remain as their texts. */
export function leaveOutAddresses(content: string): string[] {
  let text = content.replace(/!?\[([^\]]*)\]\([^)\s]*(?:\s+"[^"]*")?\)/g, '$1')
  return ADDRESSES.map((address) => (text = text.replace(address, '…')))
}

/** Without those who are called, and without the codes of QQ's own emoji. */
export const parseContent = (content: string): string =>
  content.replace(/<(?:@!?\w+|#\d+|emoji:\d+|faceType=[^>]*)>/g, '').trim()

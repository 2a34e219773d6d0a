import { getI18n } from 'react-i18next'

import { isRecord } from '@shared/utils/isRecord'

import {
  type ConversationImporter,
  findNearest,
  type ImportedConversation,
  type ImportedMessage,
  parseExported,
  readExportedList,
} from './conversationImporter'

interface ChatgptConversation {
  title: string | null
  /** In seconds. */
  create_time?: number | null
  update_time?: number | null
  mapping: Record<string, ChatgptNode>
  current_node?: string | null
}

interface ChatgptNode {
  parent?: string | null
  message?: {
    author: { role: string }
    content?: { parts?: unknown[] } | null
    metadata?: { model_slug?: string | null } | null
  } | null
}

export const chatgptImporter: ConversationImporter = {
  name: 'ChatGPT',
  emoji: '💬',

  validate: (text) => readExportedList(text)?.every(isConversation) ?? false,

  parse: async (text) => parseExported('chatgpt', text, convertConversation),
}

const isConversation = (value: unknown): boolean =>
  isRecord(value) && typeof value.mapping === 'object' && 'title' in value && 'create_time' in value

function convertConversation(conversation: ChatgptConversation): ImportedConversation {
  const { title, mapping, current_node, update_time, create_time } = conversation
  const contents = new Map<string, Pick<ImportedMessage, 'role' | 'parts' | 'model'>>()
  for (const [id, { message }] of Object.entries(mapping)) {
    if (!message || message.author.role === 'tool') continue
    const pieces = textPieces(message.content?.parts)
    if (pieces.length > 0) contents.set(id, createMessage(message, pieces))
  }
  const nearest = (id: string | null | undefined) =>
    findNearest(
      id,
      (it) => contents.has(it),
      (it) => mapping[it]?.parent,
    )

  const messages = [...contents].map(([sourceId, content]) => ({
    sourceId,
    parentSourceId: nearest(mapping[sourceId]?.parent),
    ...content,
  }))
  return {
    time: update_time ?? create_time ?? 0,
    name: title || getI18n().t('import.chatgpt.untitled_conversation'),
    messages,
    activeSourceId: nearest(current_node) ?? messages.at(-1)?.sourceId,
  }
}

function createMessage(
  { author, metadata }: NonNullable<ChatgptNode['message']>,
  pieces: string[],
): Pick<ImportedMessage, 'role' | 'parts' | 'model'> {
  const role = author.role === 'user' || author.role === 'assistant' ? author.role : 'system'
  const model = metadata?.model_slug
  return {
    role,
    parts: [{ type: 'text', text: pieces.join('\n\n') }],
    ...(role === 'assistant' &&
      model && { model: { id: model, provider: 'openai', name: model, group: model } }),
  }
}

/** What was said aloud has its text beside it; pictures have none. */
const textPieces = (parts: unknown[] = []): string[] =>
  parts
    .map((part) => (isRecord(part) ? part.text : part))
    .filter((text) => typeof text === 'string')
    .map(normalize)
    .filter(Boolean)

/** Marks of sources stand between characters that no font has, and lead nowhere outside of the service. */
const normalize = (text: string): string =>
  text
    .replaceAll(/\uE200[^\uE201]*\uE201/g, '')
    .replaceAll('\r\n', '\n')
    .trim()

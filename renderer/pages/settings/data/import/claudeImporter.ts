import type { MessagePart } from '@shared/data/message'
import { getI18n } from 'react-i18next'

import { isRecord } from '@shared/utils/isRecord'

import {
  type ConversationImporter,
  findNearest,
  type ImportedConversation,
  parseExported,
  readExportedList,
} from './conversationImporter'

interface ClaudeConversation {
  name?: string | null
  created_at?: string
  updated_at?: string
  chat_messages: ClaudeMessage[]
  current_leaf_message_uuid?: string | null
}

interface ClaudeMessage {
  uuid: string
  sender: string
  text?: string
  content?: ClaudeBlock[]
  /** Older exports have none: their messages follow each other. */
  parent_message_uuid?: string | null
}

interface ClaudeBlock {
  type: string
  text?: string
  thinking?: string
  id?: string | null
  name?: string
  input?: unknown
  tool_use_id?: string | null
  content?: unknown
  is_error?: boolean
}

export const claudeImporter: ConversationImporter = {
  name: 'Claude',
  emoji: '✳️',

  validate: (text) =>
    readExportedList(text)?.every((it) => isRecord(it) && Array.isArray(it.chat_messages)) ?? false,

  parse: async (text) => parseExported('claude', text, convertConversation),
}

function convertConversation(conversation: ClaudeConversation): ImportedConversation {
  const all = conversation.chat_messages
  const parents = new Map(
    all.map(({ uuid, parent_message_uuid }, index) => [
      uuid,
      parent_message_uuid === undefined ? all[index - 1]?.uuid : parent_message_uuid,
    ]),
  )
  const contents = new Map(
    all.map((message) => [message.uuid, toParts(message)] as const).filter(([, parts]) => parts.length > 0),
  )
  const nearest = (id: string | null | undefined) =>
    findNearest(
      id,
      (it) => contents.has(it),
      (it) => parents.get(it),
    )

  const messages = all.flatMap(({ uuid, sender }) => {
    const parts = contents.get(uuid)
    const role = sender === 'human' ? ('user' as const) : ('assistant' as const)
    return parts ? [{ sourceId: uuid, parentSourceId: nearest(parents.get(uuid)), role, parts }] : []
  })
  const time = Date.parse(conversation.updated_at ?? conversation.created_at ?? '')
  return {
    time: Number.isNaN(time) ? 0 : time,
    name: conversation.name || getI18n().t('import.claude.untitled_conversation'),
    messages,
    activeSourceId: nearest(conversation.current_leaf_message_uuid) ?? messages.at(-1)?.sourceId,
  }
}

function toParts({ uuid, text, content }: ClaudeMessage): MessagePart[] {
  const blocks = content?.length ? content : [{ type: 'text', text }]
  const results = new Map(
    blocks.filter(({ type }) => type === 'tool_result').map((block) => [block.tool_use_id, block]),
  )
  return blocks.flatMap((block, index): MessagePart[] => {
    if (block.type === 'text' && block.text?.trim()) return [{ type: 'text', text: block.text.trim() }]
    if (block.type === 'thinking' && block.thinking?.trim()) {
      return [{ type: 'reasoning', text: block.thinking.trim() }]
    }
    if (block.type !== 'tool_use') return []
    // Older exports give calls no ids; their result is the next block.
    const next = blocks[index + 1]
    const result = block.id ? results.get(block.id) : next?.type === 'tool_result' ? next : undefined
    const call = {
      type: 'dynamic-tool' as const,
      toolName: block.name ?? 'tool',
      toolCallId: block.id || `${uuid}-${index}`,
      input: block.input ?? {},
    }
    const output = textOf(result?.content)
    return [
      result?.is_error
        ? { ...call, state: 'output-error', errorText: output }
        : { ...call, state: 'output-available', output },
    ]
  })
}

/** A result is a text or a list of blocks, of which pictures stay behind. */
function textOf(content: unknown): string {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content
    .map((block: unknown) => (isRecord(block) && typeof block.text === 'string' ? block.text : ''))
    .filter(Boolean)
    .join('\n\n')
}

import type { MessagePart, MessageSnapshot } from '@shared/data/message'
import { getI18n } from 'react-i18next'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ConversationImporter')

/** Reads what another service has exported. */
export interface ConversationImporter {
  /** In lower case it is the importer's key. */
  name: string
  emoji: string
  validate(text: string): boolean
  /** The message of a failure is for the user. */
  parse(text: string): Promise<ImportRecord>
}

export interface ImportRecord {
  conversations: ImportedConversation[]
}

export interface ImportedConversation {
  name: string
  /** When something was last said in it. */
  time: number
  messages: ImportedMessage[]
  /** The message at which the conversation stood. */
  activeSourceId?: string | undefined
}

export interface ImportedMessage {
  sourceId: string
  /** Absent at the beginning. */
  parentSourceId?: string | undefined
  role: 'user' | 'assistant' | 'system'
  parts: MessagePart[]
  model?: MessageSnapshot['model']
}

/** An export is a list of conversations; some hold a single one. Null when the text isn't JSON. */
export function readExportedList(text: string): unknown[] | null {
  try {
    const value: unknown = JSON.parse(text)
    return Array.isArray(value) ? value : [value]
  } catch {
    return null
  }
}

/** One conversation that can't be read doesn't cost the others. */
export function parseExported<Exported>(
  service: 'chatgpt' | 'claude',
  text: string,
  convert: (conversation: Exported) => ImportedConversation,
): ImportRecord {
  const { t } = getI18n()
  const exported = readExportedList(text)
  if (!exported) throw new Error(t(`import.${service}.error.invalid_json`))
  if (exported.length === 0) throw new Error(t(`import.${service}.error.no_conversations`))
  const conversations = exported.flatMap((conversation, index) => {
    try {
      return [convert(conversation as Exported)]
    } catch (error) {
      logger.warn(`Skipped a conversation of ${service}`, { index }, error)
      return []
    }
  })
  if (conversations.length === 0) throw new Error(t(`import.${service}.error.no_valid_conversations`))
  return { conversations }
}

/** The first of an id and its ancestors that is there; exports may have loops. */
export function findNearest(
  id: string | null | undefined,
  isThere: (id: string) => boolean,
  parentOf: (id: string) => string | null | undefined,
): string | undefined {
  const seen = new Set<string>()
  for (let at = id; at && !seen.has(at); at = parentOf(at)) {
    if (isThere(at)) return at
    seen.add(at)
  }
  return undefined
}

import { isMessagePart, type MessageSnapshot } from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'
import { validate } from 'uuid'

import { readList, readText } from '../../data/migration/legacyValues'
import type { LegacyBlock } from '../../data/migration/messages/legacyBlocks'
import { transformMessage } from '../../data/migration/messages/legacyMessage'
import type { FileStore } from '../../data/migration/storeFile'

type Row = Record<string, unknown>

/** A message was kept as one text: a list of parts, or a message as chats had them, with its blocks. */
export async function normalizeLegacySessionMessage(
  row: Row,
  author: Omit<MessageSnapshot, 'model'>,
  store: FileStore,
) {
  const text = readText(row.content) ?? longestOf(Object.values(row))
  const content = parseJSON(text)
  const { message, blocks, parts } = isRecord(content) ? content : {}
  const known: Row = { role: row.role, ...(isRecord(message) ? message : {}) }
  const given = readList(blocks).filter(isRecord)
  const isPlainText = !isRecord(content) && text !== ''
  const found: LegacyBlock[] = isPlainText ? [{ type: 'main_text', content: text }] : given
  const converted = await transformMessage(known, { blocks: found, author }, store)
  if (converted.data.parts.length > 0) return converted
  const own = parts ?? (isRecord(known.data) ? known.data.parts : undefined)
  return { ...converted, data: { parts: readList(own).filter(isMessagePart) } }
}

const longestOf = (values: readonly unknown[]): string =>
  values.reduce<string>(
    (longest, value) => (typeof value === 'string' && value.length > longest.length ? value : longest),
    '',
  )

/** With it the agents' program takes up the conversation. Nobody knows the name of its column, but it is a UUID. */
export const readResumeToken = (row: Row): string | undefined =>
  Object.entries(row)
    .filter(([column, value]) => !/^(?:id|session_id)$|message|parent/.test(column) && validate(value))
    .map(([, value]) => value as string)[0]

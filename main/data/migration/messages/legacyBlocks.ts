import { serializeError } from '@shared/ai/serializedError'
import {
  type MessagePart,
  type ReasoningPart,
  STOPPED_CALL_ERROR,
  type TextPart,
  type ToolPart,
  withZentriMeta,
} from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { extractCitationReferences, extractSourceUrlParts } from './legacyCitations'
import type { FileStore } from '../storeFile'
import { collectImageFileParts, toFilePart } from './legacyFiles'
import { isWrittenByModel } from './legacyStats'

/** A piece of a message of the earlier generation: its `type` says which other members it has. */
export type LegacyBlock = Record<string, unknown>

/** Nothing for a block that holds nothing. */
type Convert = (block: LegacyBlock, store: FileStore) => MessagePart[] | Promise<MessagePart[]>

const CONVERTERS: Record<string, Convert> = {
  main_text: (block) => ofText(block, (text): TextPart => ({ type: 'text', text })),
  thinking: (block) => ofText(block, (text) => toReasoning(text, block)),
  code: (block) =>
    ofText(block, (content) => ({
      type: 'data-code',
      data: { content, ...texts(block, ['language']) },
    })),
  translation: (block) =>
    ofText(block, (content) => ({
      type: 'data-translation',
      data: { content, targetLanguage: '', ...texts(block, ['targetLanguage', 'sourceLanguage']) },
    })),
  compact: (block) =>
    ofText(block, (content) => ({
      type: 'data-compact',
      data: { content, ...texts(block, ['compactedContent']) },
    })),
  tool: (block) => [toToolPart(block)],
  citation: extractSourceUrlParts,
  source: (block) => extractSourceUrlParts({ response: { results: [block] } }),
  file: ({ file }, store) => (isRecord(file) ? [toFilePart(file, store, 'application/octet-stream')] : []),
  image: collectImageFileParts,
  video: toVideo,
}

/** What nobody knows is taken by what it holds. */
const convertUnknown: Convert = (block, store) =>
  CONVERTERS[isRecord(block['file']) ? 'file' : 'main_text']!(block, store)

/** `citationReferences` belong to the first text of the message. */
export async function transformBlocksToParts(
  blocks: readonly LegacyBlock[],
  store: FileStore,
): Promise<{ parts: MessagePart[]; citationReferences: unknown[] }> {
  const parts: MessagePart[] = []
  const citationReferences: unknown[] = []
  for (const block of blocks) {
    const type = String(block['type'])
    // The model has been asked again: what it wrote then must not stand before the answers of its tools.
    if (isWrittenByModel(type) && endsWithTool(parts)) parts.push({ type: 'step-start' })
    parts.push(...(await (CONVERTERS[type] ?? convertUnknown)(block, store)))
    if (type === 'citation') citationReferences.push(...extractCitationReferences(block))
    const { error } = block
    if (error && type !== 'tool') parts.push({ type: 'data-error', data: toFailure(error) })
  }
  return { parts, citationReferences }
}

const endsWithTool = (parts: readonly MessagePart[]) => parts.at(-1)?.type === 'dynamic-tool'

// ---- texts ----------------------------------------------------------------------------------------------

function ofText(block: LegacyBlock, convert: (text: string) => MessagePart): MessagePart[] {
  const text = textOf(block)
  return text ? [convert(text)] : []
}

/** Where there is no "content", the text is the longest member that has a chance to be one. */
function textOf(block: LegacyBlock): string {
  if (typeof block['content'] === 'string') return block['content']
  const others = Object.entries(block).filter(
    (member): member is [string, string] =>
      typeof member[1] === 'string' && !/^(?:type|status|id)$|(?:Id|At)$/.test(member[0]),
  )
  return others.reduce((longest, [, text]) => (text.length > longest.length ? text : longest), '')
}

function texts<Name extends string>(
  record: LegacyBlock,
  names: readonly Name[],
): Partial<Record<Name, string>> {
  const known = names.filter((name) => typeof record[name] === 'string')
  return Object.fromEntries(known.map((name) => [name, record[name]])) as Partial<Record<Name, string>>
}

/** Its time stands under a name that ends like those of the times of a message. */
function toReasoning(text: string, block: LegacyBlock): ReasoningPart {
  const part: ReasoningPart = { type: 'reasoning', text }
  const time = Object.entries(block).find(([name]) => name.endsWith('millsec'))?.[1]
  return typeof time === 'number' && time > 0 ? withZentriMeta(part, { thinkingMs: time }) : part
}

/** A key that a service has repeated stays behind. */
function toFailure(error: unknown) {
  return serializeError(isRecord(error) ? Object.assign(new Error(), error) : error)
}

function toVideo(block: LegacyBlock, store: FileStore): MessagePart[] {
  const { file, startTime } = block
  if (isRecord(file)) return [toFilePart(file, store, 'video/mp4')]
  const data = texts(block, ['url', 'filePath', 'videoPath'])
  if (Object.keys(data).length === 0) return []
  return [{ type: 'data-video', data: { ...data, ...(typeof startTime === 'number' && { startTime }) } }]
}

// ---- calls of tools -----------------------------------------------------------------------------------------

/** What a record of a call holds, under the names that there have been; the first with a value counts. */
const CALL = {
  name: ['toolName', 'name'],
  input: ['arguments', 'args', 'input'],
  output: ['response', 'result', 'output', 'content'],
} as const

function toToolPart(block: LegacyBlock): ToolPart {
  const call = findCall(block) ?? {}
  const read = (field: keyof typeof CALL) =>
    [call, block].flatMap((record) => CALL[field].map((name) => record[name])).find((value) => value != null)
  const tool = isRecord(call['tool']) ? call['tool'] : {}
  const name = String(tool['name'] ?? read('name') ?? 'tool')
  const input = read('input')
  const shared = {
    type: 'dynamic-tool',
    toolCallId: String(call['toolCallId'] ?? block['id']),
    // Services refuse a whole conversation over other characters, and over an input that has no members.
    toolName: name.replaceAll(/[^\w-]/g, '_').slice(0, 64),
    input: (typeof input === 'string' ? parseJSON(input) : input) ?? {},
    callProviderMetadata: { zentri: { tool: { ...texts(tool, TOOL_NOTES), name } } },
  } as const
  const output = read('output')
  const { error } = block
  if (error) return { ...shared, state: 'output-error', errorText: toFailure(error).message ?? '' }
  if (output === undefined) return { ...shared, state: 'output-error', errorText: STOPPED_CALL_ERROR }
  return { ...shared, state: 'output-available', output }
}

const TOOL_NOTES = ['type', 'description', 'serverId', 'serverName'] as const

/** The record that tells of the call: the block or one inside it. */
function findCall(value: unknown, depth = 3): LegacyBlock | undefined {
  if (!isRecord(value) || depth === 0) return undefined
  if (isRecord(value['tool'])) return value
  for (const member of Object.values(value)) {
    const call = findCall(member, depth - 1)
    if (call) return call
  }
  return undefined
}

import { nameOfPath } from '../../utils/nameOfPath'
import type { FileMetadata } from '../file/fileMetadata'
import { type FileType, getFileTypeByExt } from '../file/fileType'
import { fileUrlToPath } from '../file/fileUrl'
import { readZentriMeta } from './meta'
import { type FilePart, isToolPartType, type MessagePart } from './parts'

/** How the views of a message read its parts. */

/** A part with its index in the message, which stays the same when other parts are filtered out. */
export interface PartEntry<Part extends MessagePart = MessagePart> {
  part: Part
  index: number
}

/** Takes only a type, so it also works without a part: "dynamic-tool", "tool-read". */
export const isToolPart = isToolPartType

const NO_PARTS: MessagePart[] = []

export const getParts = (message: { parts?: MessagePart[] } | undefined): MessagePart[] =>
  message?.parts ?? NO_PARTS

export const isImageFilePart = (part: MessagePart): part is FilePart =>
  part.type === 'file' && part.mediaType.startsWith('image/')

/** Id of the subagent's tool call that produced the part; such parts are shown with that call. */
export function getPartParentToolCallId(part: MessagePart): string | undefined {
  const marked = part as MessagePart & Record<string, unknown>
  const records = METADATA_FIELDS.map((field) => fieldOf(fieldOf(marked, field), 'claude-code'))
  const ids = [
    marked['parentToolUseId'],
    ...records.flatMap((record) => [fieldOf(record, 'parentToolCallId'), fieldOf(record, 'parentToolUseId')]),
  ]
  return ids.find((id): id is string => typeof id === 'string' && id !== '')
}

/**
 * The part without its link to the subagent, for the subagent's own conversation. A part without one is returned
 * itself.
 */
export function stripPartParentToolMetadata(part: MessagePart): MessagePart {
  if (!getPartParentToolCallId(part)) return part
  const stripped = withoutParent(part)
  for (const field of METADATA_FIELDS) {
    const marks = fieldOf(stripped[field], 'claude-code')
    if (marks) stripped[field] = { ...(stripped[field] as object), 'claude-code': withoutParent(marks) }
  }
  return stripped as MessagePart
}

function withoutParent(record: object): Record<string, unknown> {
  const copy: Record<string, unknown> = { ...record }
  delete copy['parentToolUseId']
  delete copy['parentToolCallId']
  return copy
}

const METADATA_FIELDS = ['providerMetadata', 'callProviderMetadata', 'resultProviderMetadata']

const fieldOf = (value: unknown, field: string): unknown =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[field] : undefined

/** Parts of the message itself, without those of its subagents. */
export function getTopLevelPartEntries(parts: readonly MessagePart[]): PartEntry[] {
  return parts.map((part, index) => ({ part, index })).filter(({ part }) => !getPartParentToolCallId(part))
}

/** Describes the file of a part; undefined when the part has no valid URL. */
export function filePartToMetadata(part: FilePart): FileMetadata | undefined {
  const url = parseUrl(part.url)
  if (!url) return undefined
  const isLocal = url.protocol === 'file:'
  const path = isLocal ? fileUrlToPath(url) : part.url
  const name = part.filename || (url.protocol === 'data:' ? '' : nameOfPath(path))
  const ext = /\.[^.\\/]+$/.exec(name)?.[0].toLowerCase() ?? ''
  return {
    id: readZentriMeta(part)?.fileEntryId ?? '',
    path,
    name,
    origin_name: name,
    ext,
    size: 0,
    type: fileTypeOf(part.mediaType, ext),
    created_at: '',
    count: 1,
  }
}

function parseUrl(url: string): URL | undefined {
  return URL.canParse(url) ? new URL(url) : undefined
}

/** Type of a file by its media type, or by its extension where the media type is too general. */
export function fileTypeOf(mediaType: string, ext: string): FileType {
  const [kind] = mediaType.split('/')
  if (kind === 'image' || kind === 'video' || kind === 'audio') return kind
  return getFileTypeByExt(ext)
}

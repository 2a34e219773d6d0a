import { isRecord } from '../../utils/isRecord'
import { mapChanged } from '../../utils/mapChanged'
import { parseJSON } from '../../utils/parseJson'
import { isToolUIPart, type MessagePart } from './parts'
import type { MessageData } from './schemas'

/**
 * Large tool outputs are not sent to windows. Two placeholders replace them: in the database a reference to the file
 * that contains the text (persisted), in everything sent to a window one that tells where the output is stored
 * (deferred). The window requests the whole output when the user opens it.
 */

/** Start and end of a text that is stored elsewhere. */
export interface OutputExcerpt {
  head: string
  tail: string
  totalChars: number
  totalLines: number
}

export interface PersistedBlobRef extends OutputExcerpt {
  /** Which field of the output the text belongs to; "" for the whole output. */
  key: string
  fileEntryId: string
  vfsFilename: string
}

export type PersistedToolOutputRef =
  | ({ shape: 'text' } & Omit<PersistedBlobRef, 'key'>)
  | ({ shape: 'mcp-content'; metadata?: unknown } & Omit<PersistedBlobRef, 'key'>)
  | { shape: 'entities'; skeleton: unknown; blobRefs: PersistedBlobRef[] }

export interface PersistedToolOutput {
  $persistedToolOutput: PersistedToolOutputRef
}

/** Identifies a deferred output. The topic id of an agent session begins with "agent-session:". */
export interface ToolOutputAddress {
  topicId: string
  messageId: string
  toolCallId: string
}

export interface DeferredToolOutput {
  $deferredToolResult: ToolOutputAddress
  excerpt?: OutputExcerpt
  /** The output without its long texts, for outputs that are lists of results. */
  skeleton?: unknown
}

export function isPersistedToolOutput(output: unknown): output is PersistedToolOutput {
  return isRecord(output) && isRecord(output['$persistedToolOutput'])
}

export function isDeferredToolOutput(output: unknown): output is DeferredToolOutput {
  const address = isRecord(output) && output['$deferredToolResult']
  return (
    isRecord(address) &&
    [address['topicId'], address['messageId'], address['toolCallId']].every(
      (id) => typeof id === 'string' && id !== '',
    )
  )
}

export function blobRefsOf(ref: PersistedToolOutputRef): PersistedBlobRef[] {
  if (ref.shape === 'entities') return ref.blobRefs
  const { fileEntryId, vfsFilename, head, tail, totalChars, totalLines } = ref
  return [{ key: '', fileEntryId, vfsFilename, head, tail, totalChars, totalLines }]
}

/** The excerpt that a view shows until the whole output has arrived. */
export function envelopeDisplayExcerpt(ref: PersistedToolOutputRef): OutputExcerpt {
  const blobs = blobRefsOf(ref)
  const sum = (count: (blob: PersistedBlobRef) => number) => blobs.reduce((total, b) => total + count(b), 0)
  return {
    head: blobs[0]?.head ?? '',
    tail: blobs.at(-1)?.tail ?? '',
    totalChars: sum((blob) => blob.totalChars),
    totalLines: sum((blob) => blob.totalLines),
  }
}

// ---- replacing large outputs by placeholders ----------------------------------------------------------

const DEFER_TOOL_OUTPUT_CHARS = 32_768
export const DEFER_TOOL_OUTPUT_BYTES = 65_536
const MAX_BYTES_PER_CHAR = 3
const encoder = new TextEncoder()

export function shouldDeferToolOutput(output: unknown): boolean {
  if (output === undefined || output === null || isDeferredToolOutput(output)) return false
  // A quick check first, because an output may have many megabytes and is checked for each window.
  if (holdsMoreThan(DEFER_TOOL_OUTPUT_CHARS, output)) return true
  const text = toJson(output)
  if (text === undefined) return false
  if (text.length > DEFER_TOOL_OUTPUT_CHARS) return true
  // Most outputs are so short that no encoding could exceed the limit.
  if (text.length * MAX_BYTES_PER_CHAR <= DEFER_TOOL_OUTPUT_BYTES) return false
  return encoder.encode(text).length > DEFER_TOOL_OUTPUT_BYTES
}

/** Returns the output itself if it is small enough for a window, else a placeholder. */
export function deferToolOutput(output: unknown, address: ToolOutputAddress): unknown {
  if (!shouldDeferToolOutput(output)) return output
  const skeleton = skeletonOf(output)
  return { $deferredToolResult: address, ...(skeleton && { skeleton }) }
}

const SKELETON_TEXT_CHARS = 200
const SKELETON_ITEMS = 100

/**
 * A list of results without their long texts, because an answer names them as its sources; undefined for other outputs.
 */
function skeletonOf(output: unknown): unknown[] | undefined {
  const list = Array.isArray(output) ? output : listWrittenIn(output)
  if (!list || list.length > SKELETON_ITEMS || !list.every(isRecord)) return undefined
  const shorten = (value: unknown) =>
    typeof value === 'string' ? value.slice(0, SKELETON_TEXT_CHARS) : value
  return list.map((item) =>
    Object.fromEntries(
      Object.entries(item).flatMap(([name, value]) =>
        typeof value === 'object' && value !== null ? [] : [[name, shorten(value)]],
      ),
    ),
  )
}

/** Reads a list of results from the text of an MCP response, which is how agents get them. */
function listWrittenIn(output: unknown): unknown[] | undefined {
  const [first]: unknown[] = isRecord(output) && Array.isArray(output['content']) ? output['content'] : []
  const text = isRecord(first) ? first['text'] : undefined
  if (typeof text !== 'string' || !text.startsWith('[{"id":')) return undefined
  const list = parseJSON(text)
  return Array.isArray(list) ? list : undefined
}

/** Replaces a large tool output by a placeholder. A part without one is returned itself. */
export function projectMessagePartForRenderer<Part extends MessagePart>(
  part: Part,
  topicId: string,
  messageId: string,
): Part {
  if (!isToolUIPart(part) || part.state !== 'output-available') return part
  const address = { topicId, messageId, toolCallId: part.toolCallId }
  const output = isPersistedToolOutput(part.output)
    ? placeholderOf(part.output.$persistedToolOutput, address)
    : deferToolOutput(part.output, address)
  return output === part.output ? part : { ...part, output }
}

/** Replaces large tool outputs by placeholders. A list without any is returned itself. */
export function projectMessagePartsForRenderer(
  parts: MessagePart[],
  topicId: string,
  messageId: string,
): MessagePart[] {
  return mapChanged(parts, (part) => projectMessagePartForRenderer(part, topicId, messageId))
}

export function projectStreamMessageForRenderer<Message extends { id: string; parts: MessagePart[] }>(
  topicId: string,
  message: Message,
): Message {
  const parts = projectMessagePartsForRenderer(message.parts, topicId, message.id)
  return parts === message.parts ? message : { ...message, parts }
}

/**
 * `messageId` is the message that the stream fills. Without it the window could not request the output later, so the
 * chunk stays whole.
 */
export function projectStreamChunkForRenderer<Chunk extends { type: string }>(
  chunk: Chunk,
  topicId: string,
  messageId?: string,
): Chunk {
  if (chunk.type !== 'tool-output-available' || !messageId) return chunk
  const { output, toolCallId } = chunk as Chunk & { output: unknown; toolCallId: string }
  const deferred = deferToolOutput(output, { topicId, messageId, toolCallId })
  return deferred === output ? chunk : { ...chunk, output: deferred }
}

/**
 * Replaces the placeholders in a message that a window has edited by the stored outputs. `findParts` returns the stored
 * parts of a message; an output that can't be found keeps its placeholder.
 */
export function restoreDeferredOutputs(
  data: MessageData,
  findParts: (messageId: string) => readonly MessagePart[] | undefined,
): MessageData {
  // Reading a message is slow, and often several of its outputs are missing.
  const found = new Map<string, readonly MessagePart[] | undefined>()
  const parts = mapChanged(data.parts, (part) => {
    if (!isToolUIPart(part) || !isDeferredToolOutput(part.output)) return part
    const { messageId, toolCallId } = part.output.$deferredToolResult
    if (!found.has(messageId)) found.set(messageId, findParts(messageId))
    const stored = found
      .get(messageId)
      ?.find(
        (other) =>
          isToolUIPart(other) && other.toolCallId === toolCallId && other.state === 'output-available',
      )
    return stored ? ({ ...part, output: (stored as { output: unknown }).output } as MessagePart) : part
  })
  return parts === data.parts ? data : { ...data, parts }
}

function placeholderOf(ref: PersistedToolOutputRef, address: ToolOutputAddress): DeferredToolOutput {
  const placeholder = { $deferredToolResult: address, excerpt: envelopeDisplayExcerpt(ref) }
  return ref.shape === 'entities' ? { ...placeholder, skeleton: ref.skeleton } : placeholder
}

/** Whether the strings in a value alone are longer than `chars`; very deep levels are skipped. */
function holdsMoreThan(chars: number, value: unknown, depth = 8): boolean {
  let left = chars
  const look = (member: unknown, levels: number): boolean => {
    if (typeof member === 'string') left -= member.length
    else if (typeof member === 'object' && member !== null && levels > 0) {
      for (const name in member) if (look((member as Record<string, unknown>)[name], levels - 1)) return true
    }
    return left < 0
  }
  return look(value, depth)
}

function toJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value)
  } catch {
    // A value with a circular reference or a big integer can't be measured; it is sent as it is.
    return undefined
  }
}

import type { ChatMessage } from '@shared/ai/chat'
import type { ContextSettingsOverride } from '@shared/data/assistant'
import {
  blobRefsOf,
  isDeferredToolOutput,
  isPersistedToolOutput,
  isToolUIPart,
  type MessagePart,
  type PersistedBlobRef,
  type PersistedToolOutput,
  type PersistedToolOutputRef,
} from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'

import { loggerService } from '../../core/logger'
import { shareThread } from '../../core/shareThread'
import { registry } from '../tools/ToolRegistry'
import type { ToolOutputCodec } from './codecs'
import { computeHeadTailExcerpt } from './excerpt'
import { persistToolOutputText, readOutputText, resolveOwnedBlobPath } from './outputFiles'
import { getVFSOffloadReminder } from './prompts'
import { resolveContextSettings, resolveGlobalContextSettings } from './settings'

const logger = loggerService.withContext('PersistedToolOutputs')

const MIN_PERSISTED_CHARS = 1500
const PERSIST_HEAD_CHARS = 500
const PERSIST_TAIL_CHARS = 500

// ---- when an answer is stored ---------------------------------------------------------------------------

/** Its parts, with references in place of large outputs; the very list where there are none. */
export async function trimOversizedToolOutputs(
  parts: MessagePart[],
  override?: ContextSettingsOverride | null,
): Promise<MessagePart[]> {
  const { enabled, truncateThreshold } = resolveContextSettings(resolveGlobalContextSettings(), override)
  if (!enabled) return parts
  const limit = Math.max(truncateThreshold, MIN_PERSISTED_CHARS)
  const trimmed: MessagePart[] = []
  for (const part of parts) {
    trimmed.push(await trimPart(part, limit))
    await shareThread()
  }
  return trimmed.some((part, index) => part !== parts[index]) ? trimmed : parts
}

async function trimPart(part: MessagePart, limit: number): Promise<MessagePart> {
  if (!isToolUIPart(part) || part.state !== 'output-available') return part
  const { output, toolCallId } = part
  if (isPersistedToolOutput(output) || isDeferredToolOutput(output)) return part
  const name = part.type === 'dynamic-tool' ? part.toolName : part.type.slice('tool-'.length)
  const { codec, truncatable } = registry.getByName(name) ?? {}
  if (!codec && truncatable === false) return part
  try {
    const ref = codec ? await trimViaCodec(output, codec, limit) : await trimWholeText(output, limit)
    return ref ? ({ ...part, output: { $persistedToolOutput: ref } } as MessagePart) : part
  } catch (error) {
    logger.error('tool-output trim failed; keeping the full output in message data', { toolCallId, error })
    return part
  }
}

async function trimViaCodec(
  output: unknown,
  codec: ToolOutputCodec,
  limit: number,
): Promise<PersistedToolOutputRef | null> {
  const deflated = codec.deflate(output)
  const oversized = deflated?.blobs.filter(({ text }) => text.length > limit) ?? []
  if (!deflated || oversized.length === 0) return null
  const blobRefs: PersistedBlobRef[] = []
  for (const { key, text } of oversized) blobRefs.push({ key, ...(await storeText(text)) })
  const snippets = new Map(oversized.map(({ key, text }) => [key, codec.snippet(text)]))
  return { shape: 'entities', skeleton: codec.assemble(deflated.skeleton, snippets), blobRefs }
}

async function trimWholeText(output: unknown, limit: number): Promise<PersistedToolOutputRef | null> {
  const found = extractPersistableText(output)
  if (!found || found.text.length <= limit) return null
  const { text, ...kind } = found
  return { ...kind, ...(await storeText(text)) }
}

async function storeText(text: string): Promise<Omit<PersistedBlobRef, 'key'>> {
  const { entry, vfsFilename } = await persistToolOutputText(text)
  const excerpt = computeHeadTailExcerpt(text, PERSIST_HEAD_CHARS, PERSIST_TAIL_CHARS)
  return { fileEntryId: entry.id, vfsFilename, ...excerpt }
}

type PersistableText = { text: string } & ({ shape: 'text' } | { shape: 'mcp-content'; metadata?: unknown })

/** Only outputs that are nothing but text can be put together again. */
function extractPersistableText(output: unknown): PersistableText | null {
  if (typeof output === 'string') return { text: output, shape: 'text' }
  if (!isRecord(output) || output['isError']) return null
  const { content, metadata, isError: _, ...others } = output
  if (Object.keys(others).length > 0 || !Array.isArray(content) || content.length === 0) return null
  const texts = content.map((item: unknown) => {
    if (!isRecord(item) || item['type'] !== 'text') return null
    return typeof item['text'] === 'string' ? item['text'] : item['text'] === undefined ? '' : null
  })
  if (texts.includes(null)) return null
  return { text: texts.join('\n'), shape: 'mcp-content', ...(metadata !== undefined && { metadata }) }
}

// ---- when a conversation goes to a model ----------------------------------------------------------------

/** With the words that a model reads in place of each output that lies in a file. */
export function renderPersistedToolOutputs(messages: ChatMessage[]): ChatMessage[] {
  return mapPersisted(messages, (ref) =>
    restoreOutput(ref, (blob) => getVFSOffloadReminder(blob.vfsFilename, blob, resolveOwnedBlobPath(blob))),
  )
}

/** The files that a model may read on account of this conversation. */
export function collectPersistedOutputPaths(messages: readonly ChatMessage[]): Set<string> {
  const paths = new Set<string>()
  for (const { parts } of messages) {
    for (const part of parts) {
      const persisted = persistedOutputOf(part)
      for (const blob of persisted ? blobRefsOf(persisted.$persistedToolOutput) : []) {
        const path = resolveOwnedBlobPath(blob)
        if (path) paths.add(path)
      }
    }
  }
  return paths
}

function persistedOutputOf(part: MessagePart): PersistedToolOutput | undefined {
  const isDone = isToolUIPart(part) && part.state === 'output-available'
  return isDone && isPersistedToolOutput(part.output) ? part.output : undefined
}

function mapPersisted(
  messages: ChatMessage[],
  render: (ref: PersistedToolOutputRef) => unknown,
): ChatMessage[] {
  const hasAny = messages.some(({ parts }) => parts.some(persistedOutputOf))
  if (!hasAny) return messages
  return messages.map((message) => {
    if (!message.parts.some(persistedOutputOf)) return message
    const parts = message.parts.map((part) => {
      const persisted = persistedOutputOf(part)
      return persisted ? ({ ...part, output: render(persisted.$persistedToolOutput) } as MessagePart) : part
    })
    return { ...message, parts }
  })
}

// ---- when somebody wants to see an output ---------------------------------------------------------------

export async function resolvePersistedToolOutput({ $persistedToolOutput: ref }: PersistedToolOutput) {
  const blobs = blobRefsOf(ref)
  const texts = await Promise.all(blobs.map(readOutputText))
  return restoreOutput(ref, ({ key }) => texts[blobs.findIndex((blob) => blob.key === key)]!)
}

/** The output in its own form, with these texts in their places. */
function restoreOutput(ref: PersistedToolOutputRef, textOf: (blob: PersistedBlobRef) => string): unknown {
  const blobs = blobRefsOf(ref)
  if (ref.shape === 'entities') {
    return blobs.reduce((output, blob) => spliceTextAtKey(output, blob.key, textOf(blob)), ref.skeleton)
  }
  const text = textOf(blobs[0]!)
  if (ref.shape === 'text') return text
  const { metadata } = ref
  return { content: [{ type: 'text', text }], ...(metadata !== undefined && { metadata }) }
}

/** "/content" or "/2/content"; what has no such place stays as it is. */
function spliceTextAtKey(skeleton: unknown, key: string, text: string): unknown {
  const [first, field] = key.split('/').filter(Boolean)
  if (first === undefined) return skeleton
  if (field === undefined) {
    return isRecord(skeleton) && first in skeleton ? { ...skeleton, [first]: text } : skeleton
  }
  const index = Number(first)
  const item: unknown = Array.isArray(skeleton) && Number.isInteger(index) ? skeleton[index] : undefined
  return isRecord(item) && field in item
    ? (skeleton as unknown[]).with(index, { ...item, [field]: text })
    : skeleton
}

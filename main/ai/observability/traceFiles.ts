import { createReadStream } from 'node:fs'
import { appendFile, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { createInterface } from 'node:readline'

import type { SpanEntity, SpanEvent } from '@shared/ai/spanEntity'
import { isRecord } from '@shared/utils/isRecord'

import { application } from '../../core/application'
import { shareThread } from '../../core/shareThread'
import { isMissing } from '../../files/pathGuards'

/**
 * A folder a conversation, a file a trace, a line a span. Lines are only ever added: a span may have several, which are put
 * together when somebody reads them.
 */

/** Windows takes no ":" in names, and the topics of agents have one. */
const traceFolderName = (topicId: string): string =>
  encodeURIComponent(topicId).replace(/[*.]/g, (letter) => `%${letter.charCodeAt(0).toString(16)}`)

export const traceFileOf = (topicId: string, traceId: string): string => {
  if (!/^[0-9a-f]{32}$/.test(traceId)) throw new Error(`Not a trace id: ${traceId}`)
  return path.join(application.getPath('feature.trace'), traceFolderName(topicId), traceId)
}

/** A program that was killed may have left half a line; the new ones begin their own. */
export async function appendSpans(file: string, lines: readonly string[]): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  await appendFile(file, `\n${lines.join('\n')}\n`, { mode: 0o600 })
}

export async function readSpans(file: string, { topicId, traceId }: { topicId: string; traceId: string }) {
  const spans = new MergedSpans()
  const input = createReadStream(file, 'utf8')
  try {
    for await (const line of createInterface({ input, crlfDelay: Infinity })) {
      const span = parseSpan(line)
      if (span?.topicId === topicId && span.traceId === traceId) spans.add(span)
      await shareThread()
    }
  } catch (error) {
    if (!isMissing(error)) throw error
  }
  return spans.list()
}

function parseSpan(line: string): SpanEntity | undefined {
  if (!line) return undefined
  try {
    const span: unknown = JSON.parse(line)
    return isRecord(span) && typeof span['id'] === 'string' ? (span as unknown as SpanEntity) : undefined
  } catch {
    return undefined // The program ended while it wrote.
  }
}

/** Spans by their id, whatever number of records each has come in. */
export class MergedSpans {
  private readonly spans = new Map<string, SpanEntity>()

  add(incoming: SpanEntity): void {
    const saved = this.spans.get(incoming.id)
    this.spans.set(incoming.id, saved ? mergeSpans(saved, incoming) : incoming)
  }

  /** Events alone, whose span never came, are left out. */
  list = (): SpanEntity[] => [...this.spans.values()].filter(({ name }) => name !== '')
}

function mergeSpans(saved: SpanEntity, incoming: SpanEntity): SpanEntity {
  const events = mergeEvents(saved.events, incoming.events)
  if (incoming.name === '') return { ...saved, events }
  const attributes = mergeAttributes(saved.attributes, incoming.attributes)
  return { ...saved, ...incoming, attributes, events }
}

function mergeEvents(saved: readonly SpanEvent[], incoming: readonly SpanEvent[]): SpanEvent[] {
  const keyOf = ({ name, time }: SpanEvent) => `${name} ${time.join(' ')}`
  return [...new Map([...incoming, ...saved].map((event) => [keyOf(event), event])).values()].toSorted(
    (a, b) => a.time[0] - b.time[0] || a.time[1] - b.time[1],
  )
}

type Attributes = SpanEntity['attributes']

/** Records grow together, also when one of them comes as JSON. */
function mergeAttributes(saved: Attributes, incoming: Attributes): Attributes {
  const merged = { ...saved }
  for (const [key, value] of Object.entries(incoming)) {
    const before = merged[key]
    const record = isRecord(before) ? recordOf(value) : undefined
    merged[key] = record ? { ...(before as object), ...record } : value
  }
  return merged
}

function recordOf(value: unknown): Record<string, unknown> | undefined {
  if (typeof value !== 'string' || !value.startsWith('{')) return isRecord(value) ? value : undefined
  try {
    return JSON.parse(value) as Record<string, unknown>
  } catch {
    return undefined
  }
}

import { createHash } from 'node:crypto'

import type { ChatMessage } from '@shared/ai/chat'
import type { Assistant } from '@shared/data/assistant'
import { hasClearContextPart, type Message, toContentRole } from '@shared/data/message'
import type { Model } from '@shared/data/model'
import { parseJSON } from '@shared/utils/parseJson'
import { z } from 'zod'

import { loggerService } from '../../core/logger'
import { shareThread } from '../../core/shareThread'
import { messageService } from '../../data/message/MessageService'
import { providerService } from '../../data/provider/ProviderService'
import { mayTakePdf } from '../providers/request/documents'
import type { CompactionSink } from '../requests/AiRequest'
import { collectFileAttachments, prepareDocuments } from '../requests/messages/attachments'
import {
  assumeInputWindow,
  CONTEXT_COMPACT_KEEP_BUDGET_RATIO,
  CONTEXT_COMPACT_TRIGGER_RATIO,
} from './budgets'
import { estimateHistoryMessage, estimatePartsTokens } from './estimates'
import { getCompactSummaryWrapper } from './prompts'
import { resolveRequestContextSettings } from './settings'
import { tellCompaction } from './tellCompaction'

const logger = loggerService.withContext('ContextHistory')

/** What a model gets of a conversation. */
export interface TurnHistory {
  messages: ChatMessage[]
  /** What a summary stands for; tools can go on reading its files. */
  retainedContext?: { messages: ChatMessage[] }
  hasFailedSummary?: boolean
}

/** How the work on a history gets on, for the answer that waits for it. */
export interface HistoryProgress {
  signal: AbortSignal
  /** Shows in the answer. */
  compactionSink: CompactionSink
}

interface HistoryScope extends HistoryProgress {
  topicId: string
  /** The message that the history ends with. */
  anchorMessageId: string
  /** All that answer the turn: they get the same history. */
  models: readonly Model[]
  assistant: Assistant | undefined
}

/**
 * The conversation that led to a message. Where it is too long for the models, a summary takes the place of its older
 * part: it is written once, kept with the first message that still goes along, and counts until something above changes.
 */
export async function resolveCompactedHistory(scope: HistoryScope): Promise<TurnHistory> {
  const rows = await readRows(scope)
  const window = Math.min(...scope.models.map(assumeInputWindow))
  const [model] = scope.models
  const { compressionModel } = model
    ? resolveRequestContextSettings(model, scope.assistant?.settings.contextSettings)
    : { compressionModel: null }
  if (!compressionModel) return { messages: rows.map(toServed) }

  const known = findSummary(rows)
  const recent = rows.slice(known?.boundary)
  const readDocuments = createDocumentReader(rows, scope)
  const takesPdf = scope.models.some((each) =>
    mayTakePdf(providerService.getByProviderId(each.providerId), each),
  )
  const sizes: number[] = []
  for (const row of recent) {
    await shareThread()
    sizes.push(estimatePartsTokens((await readDocuments(row, takesPdf)).parts))
  }
  const total = sum(sizes) + (known ? estimateSummary(known.summary) : 0)
  if (total <= window * CONTEXT_COMPACT_TRIGGER_RATIO) return serve(rows, known)

  const foldedCount = planKeepBoundary(recent, sizes, window * CONTEXT_COMPACT_KEEP_BUDGET_RATIO)
  if (foldedCount === null) return serve(rows, known)
  const boundary = (known?.boundary ?? 0) + foldedCount
  const summary = await tellCompaction(scope.compactionSink, scope.signal, async () => {
    // With the model SDK, for which the start of the application doesn't wait.
    const { summarizeMessages } = await import('./summarizeMessages')
    const older = await Promise.all(recent.slice(0, foldedCount).map((row) => readDocuments(row)))
    const result = await summarizeMessages(older, known?.summary, {
      uniqueModelId: compressionModel.uniqueModelId,
      contextWindow: compressionModel.contextWindow ?? window,
      signal: scope.signal,
    })
    return { result, outcome: { preTokens: total, foldedCount } }
  }).catch((error: unknown) => {
    scope.signal.throwIfAborted()
    logger.warn('The conversation could not be summarised; the oldest messages are left out', { error })
    return undefined
  })
  if (summary === undefined) return { ...serve(rows, known), hasFailedSummary: true }
  const covers = fingerprint(rows.slice(0, boundary))
  messageService.setCompactionSummary(rows[boundary]!.id, JSON.stringify({ summary, covers }))
  return serve(rows, { boundary, summary })
}

interface KnownSummary {
  /** The place of the first message that it doesn't cover. */
  boundary: number
  summary: string
}

/** Nothing from before the last context boundary goes along. */
async function readRows({ anchorMessageId, signal }: HistoryScope): Promise<Message[]> {
  const rows: Message[] = []
  for await (const message of messageService.readPathBack(anchorMessageId)) {
    signal.throwIfAborted()
    if (hasClearContextPart(message.data.parts)) break
    rows.push(message)
  }
  return rows.reverse()
}

const toServed = ({ id, role, data, modelId }: Message): ChatMessage => ({
  id,
  role: toContentRole(role),
  parts: data.parts,
  ...(modelId && { modelId }),
})

/** Most of a conversation may be what its documents say. */
function createDocumentReader(rows: readonly Message[], { signal }: HistoryProgress) {
  const attachments = collectFileAttachments(rows.map(toServed))
  return (row: Message, pdf = false): Promise<ChatMessage> =>
    prepareDocuments(toServed(row), {
      nativeSupport: { image: false, audio: false, video: false, pdf },
      attachments,
      mayReadLocalFiles: true,
      signal,
    })
}

function serve(rows: readonly Message[], known: KnownSummary | undefined): TurnHistory {
  const messages = rows.map(toServed)
  if (!known) return { messages }
  const folded = messages.slice(0, known.boundary)
  const kept = messages.slice(known.boundary)
  const handles = collectFileAttachments(folded).map(({ handle }) => handle)
  return {
    messages: [summaryRow(kept[0]!.id, known.summary, handles), ...kept],
    retainedContext: { messages: folded },
  }
}

function summaryRow(boundaryId: string, summary: string, handles: readonly string[]): ChatMessage {
  const files = `[Files attached in this conversation remain readable in full via the read_file tool: ${handles.join(', ')}]`
  const text = [getCompactSummaryWrapper(summary), ...(handles.length > 0 ? [files] : [])].join('\n\n')
  return { id: `${boundaryId}:summary`, role: 'user', parts: [{ type: 'text', text }] }
}

// ---- which messages -------------------------------------------------------------------------------------

const storedSchema = z.object({ summary: z.string(), covers: z.string() })

/** The newest that still tells what stands above it: a deleted or changed message must not live on in a summary. */
function findSummary(rows: readonly Message[]): KnownSummary | undefined {
  for (let boundary = rows.length - 1; boundary > 0; boundary -= 1) {
    const { compactionSummary } = rows[boundary]!
    const stored = compactionSummary ? storedSchema.safeParse(parseJSON(compactionSummary)) : undefined
    if (stored?.success && stored.data.covers === fingerprint(rows.slice(0, boundary))) {
      return { boundary, summary: stored.data.summary }
    }
  }
  return undefined
}

const fingerprint = (rows: readonly Message[]): string =>
  createHash('sha256')
    .update(rows.map(({ id, updatedAt }) => `${id} ${updatedAt}`).join('\n'))
    .digest('hex')

/** The oldest question from which on everything fits the budget, at least the newest one. Null: there is nothing before. */
function planKeepBoundary(
  rows: readonly Pick<Message, 'role'>[],
  sizes: readonly number[],
  keepBudget: number,
): number | null {
  let candidate = -1
  let total = 0
  for (let index = rows.length - 1; index >= 0; index -= 1) {
    total += sizes[index]!
    if (total > keepBudget) break
    if (rows[index]!.role === 'user') candidate = index
  }
  if (candidate < 0) candidate = rows.findLastIndex(({ role }) => role === 'user')
  return candidate > 0 ? candidate : null
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
const estimateSummary = (text: string) => estimateHistoryMessage({ role: 'user', content: text })

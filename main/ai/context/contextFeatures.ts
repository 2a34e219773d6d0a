import { setImmediate as nextTurn } from 'node:timers/promises'

import type { ModelMessage } from 'ai'

import { isDataApiNotFoundError } from '@shared/data/api/errors'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { messageService } from '../../data/message/MessageService'
import type { HookSet } from '../core/hooks'
import { definePlugin } from '../core/plugins'
import type { RequestFeature, RequestScope } from '../requests/features'
import type { ToolRegistry } from '../tools/ToolRegistry'
import {
  assumeInputWindow,
  CONTEXT_COMPACT_KEEP_BUDGET_RATIO,
  CONTEXT_COMPACT_TRIGGER_RATIO,
  resolveCompressionInputTokens,
  resolveCompressionOutputTokens,
  resolveInFlightTruncateThreshold,
  SLIDING_WINDOW_RATIO,
} from './budgets'
import { compactModelMessages, createCompressor, planModelCompaction } from './compaction'
import { createContextMiddleware } from './contextMiddleware'
import { estimateMessageTokens } from './estimates'
import type { StorageAdapter } from './Offloader'
import { persistToolOutputText } from './outputFiles'
import { tellCompaction } from './tellCompaction'
import type { ToolResultPolicy } from './truncateToolResults'

const logger = loggerService.withContext('Context')

const HEAD_CHARS = 2000
const TAIL_CHARS = 1000

// ---- every prompt ---------------------------------------------------------------------------------------

/** Keeps the prompts of an answer short enough. Who sends its own messages looks after them itself. */
export const contextBuildFeature: RequestFeature = {
  name: 'context-build',
  shouldRun: ({ request, contextSettings }) => request.contextOwner !== 'caller' && contextSettings.enabled,
  contributeModelAdapters(scope) {
    const { model, contextSettings, registry } = scope
    const contextWindow = assumeInputWindow(model)
    const middleware = createContextMiddleware({
      truncate: {
        threshold: resolveInFlightTruncateThreshold(contextSettings.truncateThreshold, contextWindow),
        headChars: HEAD_CHARS,
        tailChars: TAIL_CHARS,
        storage: resolveTruncateStorage(scope),
        perTool: policiesOf(registry),
      },
      // Also behind a summary: the model that writes it may fail.
      ...(contextSettings.compress.enabled && {
        slidingWindow: Math.floor(contextWindow * SLIDING_WINDOW_RATIO),
      }),
      logger,
    })
    return [
      definePlugin({
        name: 'context-build',
        enforce: 'pre',
        configureContext: (context) => void context.middlewares.push(middleware),
      }),
    ]
  },
}

const policiesOf = (registry: ToolRegistry): ToolResultPolicy[] =>
  registry.getAll().flatMap(({ name, truncatable, codec }): ToolResultPolicy | [] => {
    if (truncatable === false) return name
    return codec ? { name, codec } : []
  })

/** Nothing for answers that no message keeps: what is cut off of their tools' outputs is gone. */
function resolveTruncateStorage({
  request: { messageId },
  requestContext: { persistedOutputPaths },
}: RequestScope): StorageAdapter | undefined {
  if (!messageId) return undefined
  try {
    messageService.getById(messageId)
  } catch (error) {
    if (isDataApiNotFoundError(error)) return undefined
    throw error
  }
  const pathOf = new Map<string, string>()
  return {
    async write(vfsFilename, text) {
      const { entry } = await persistToolOutputText(text)
      messageService.addToolOutputFileRef(messageId, entry.id)
      const path = application.get('FileManager').getPhysicalPath(entry.id)
      pathOf.set(vfsFilename, path)
      persistedOutputPaths.add(path)
    },
    exists: (vfsFilename) => pathOf.has(vfsFilename),
    getPhysicalPath: (vfsFilename) => pathOf.get(vfsFilename) ?? null,
  }
}

// ---- between the steps of one answer --------------------------------------------------------------------

/** Puts a summary in the place of older steps when an answer with many tool calls outgrows the window. */
export const inLoopCompactionFeature: RequestFeature = {
  name: 'in-loop-compaction',
  shouldRun: ({ request, compressionModel }) =>
    request.contextOwner !== 'caller' && !request.hasFailedSummary && compressionModel !== null,
  contributeHooks: (scope) => createInLoopCompaction(scope),
}

/** Of what a pass took in; with less than that another one would only cost. */
const WORTHWHILE_SAVING = 0.1

function createInLoopCompaction({
  request,
  model,
  compressionModel,
  contextSettings,
  requestContext,
}: RequestScope): HookSet {
  const window = assumeInputWindow(model)
  const trigger = Math.floor(window * CONTEXT_COMPACT_TRIGGER_RATIO)
  const keepBudget = Math.floor(window * CONTEXT_COMPACT_KEEP_BUDGET_RATIO)
  const compressionWindow = compressionModel!.contextWindow ?? window
  const outputTokens = resolveCompressionOutputTokens(compressionWindow)
  const compressor = createCompressor(compressionModel!, outputTokens, requestContext.abortSignal)
  const outputLimit = resolveInFlightTruncateThreshold(contextSettings.truncateThreshold, window)
  const estimate = (messages: readonly ModelMessage[]) =>
    messages.reduce((sum, message) => sum + estimateMessageTokens(message, outputLimit), 0)

  /** What the summary has taken the place of. */
  let fold: { consumedCount: number; compactedPrefix: ModelMessage[] } | undefined
  let isOver = false
  /** What the last step had by our count, and how much more the service has counted: instructions and tools, too. */
  let sentTokens = 0
  let overhead = 0

  async function compact(messages: ModelMessage[], preTokens: number): Promise<ModelMessage[]> {
    const plan = planModelCompaction(messages, computeKeepRecentTurns(messages, keepBudget, estimate))
    if (!plan) return messages
    const { abortSignal: signal } = requestContext
    try {
      return await tellCompaction(request.compactionSink, signal, async () => {
        const maxInputTokens = resolveCompressionInputTokens(compressionWindow)
        const result = await compactModelMessages(plan, compressor, { maxInputTokens })
        const saved = estimate(messages) - estimate(result)
        isOver = saved < preTokens * WORTHWHILE_SAVING
        const foldedCount = Math.max(0, messages.length - result.length)
        return { result, outcome: { preTokens, postTokens: preTokens - saved, foldedCount } }
      })
    } catch (error) {
      signal?.throwIfAborted()
      isOver = true
      const reason = getErrorMessage(error)
      logger.warn('in-loop compaction failed; continuing without it for this request', { reason })
      return messages
    }
  }

  return {
    async prepareStep({ messages, steps }) {
      const { inputTokens } = steps.at(-1)?.usage ?? {}
      if (inputTokens && sentTokens) overhead = Math.max(0, inputTokens - sentTokens)
      const candidate = fold
        ? [...fold.compactedPrefix, ...messages.slice(fold.consumedCount)]
        : [...messages]
      const preTokens = estimate(candidate) + overhead
      await nextTurn() // A conversation without a summary is long, and each of these steps takes all of it.
      const sent = isOver || preTokens <= trigger ? candidate : await compact(candidate, preTokens)
      if (sent !== candidate) fold = { consumedCount: messages.length, compactedPrefix: sent }
      sentTokens = estimate(sent)
      return fold && { messages: sent }
    },
  }
}

type Estimate = (messages: readonly ModelMessage[]) => number

/** A call and its results count as one turn. At least one stays. */
function computeKeepRecentTurns(
  messages: readonly ModelMessage[],
  keepBudget: number,
  estimate: Estimate,
): number {
  let turns = 0
  let sum = 0
  for (let end = messages.length; end > 0 && sum < keepBudget;) {
    if (messages[end - 1]!.role === 'system') break
    let start = end - 1
    while (start > 0 && messages[start]!.role === 'tool' && messages[start - 1]!.role !== 'system') start -= 1
    sum += estimate(messages.slice(start, end))
    turns += 1
    end = start
  }
  return Math.max(1, turns)
}

import { setImmediate as nextTurn } from 'node:timers/promises'

import type { LanguageModelV4Middleware, LanguageModelV4Prompt } from '@ai-sdk/provider'

import type { ContextLogger } from '../../core/logger'
import {
  ensureFirstMessageIsUser,
  fromAISDK,
  groupIntoTurns,
  type HistoryMessage,
  toAISDK,
} from '../requests/messages/history'
import { estimateObject } from './estimates'
import { createToolResultTruncation, type TruncateOptions } from './truncateToolResults'

interface ContextMiddlewareOptions {
  truncate: TruncateOptions
  /** In tokens. With it the oldest turns are left out of a conversation that is longer. */
  slidingWindow?: number
  logger: Pick<ContextLogger, 'info' | 'warn'>
}

/**
 * Looks after every prompt of one answer just before it leaves: large outputs of tools are put aside, every call has its
 * result, and what no longer fits is left out. Nothing that is stored changes.
 */
export function createContextMiddleware({
  truncate,
  slidingWindow,
  logger,
}: ContextMiddlewareOptions): LanguageModelV4Middleware {
  const truncateToolResults = createToolResultTruncation(truncate, logger)
  const janitor = slidingWindow ? new Janitor(slidingWindow, logger) : undefined
  return {
    specificationVersion: 'v4',
    async transformParams({ params }) {
      const prompt = await truncateToolResults(params.prompt)
      await nextTurn() // A long conversation takes a few milliseconds with each of these steps.
      const history = fromAISDK(withoutEmpty(prompt))
      const system = history.filter(({ role }) => role === 'system')
      const conversation = history.filter(({ role }) => role !== 'system')
      const fitting = janitor?.compress(conversation) ?? conversation
      const fittingPrompt = toAISDK([...system, ...fitting])
      await nextTurn()
      return { ...params, prompt: fittingPrompt }
    },
    async wrapGenerate({ doGenerate }) {
      const result = await doGenerate()
      janitor?.feedTokenUsage(result.usage.inputTokens.total)
      return result
    },
    async wrapStream({ doStream }) {
      const result = await doStream()
      if (!janitor) return result
      const stream = result.stream.pipeThrough(
        new TransformStream({
          transform(part, controller) {
            if (part.type === 'finish') janitor.feedTokenUsage(part.usage.inputTokens.total)
            controller.enqueue(part)
          },
        }),
      )
      return { ...result, stream }
    },
  }
}

const withoutEmpty = (prompt: LanguageModelV4Prompt) => prompt.filter(({ content }) => content.length > 0)

const MIN_MESSAGES_KEPT = 4

/** Leaves out the oldest turns where nothing has shortened a conversation before. */
class Janitor {
  /** How many tokens the service makes of one that is estimated here. */
  private factor = 1
  private lastEstimate = 0

  constructor(
    private readonly limit: number,
    private readonly logger: Pick<ContextLogger, 'info'>,
  ) {}

  /** What the last prompt really took. */
  feedTokenUsage(tokens: number | undefined): void {
    if (tokens && this.lastEstimate > 0) this.factor = Math.max(1, tokens / this.lastEstimate)
  }

  compress(history: HistoryMessage[]): HistoryMessage[] {
    const currentTokens = Math.ceil(estimateObject(history) * this.factor)
    const kept = dropOldestUntilUnderBudget(history, { currentTokens, limit: this.limit })
    this.lastEstimate = estimateObject(kept)
    if (kept === history) return history
    this.logger.info('context budget exceeded, dropped oldest turns (sliding-window fallback)', {
      droppedCount: history.length - kept.length,
      keptCount: kept.length,
      currentTokens,
      limit: this.limit,
    })
    return kept
  }
}

/** The very list where it fits, or where only the newest messages are left. */
function dropOldestUntilUnderBudget(
  history: HistoryMessage[],
  { currentTokens, limit }: { currentTokens: number; limit: number },
): HistoryMessage[] {
  if (currentTokens <= limit) return history
  const sizeOf = (messages: readonly HistoryMessage[]) => estimateObject(messages)
  let toDrop = (sizeOf(history) * (currentTokens - limit)) / currentTokens
  let from = 0
  for (const { startIndex, endIndex } of groupIntoTurns(history)) {
    if (toDrop <= 0 || endIndex > history.length - MIN_MESSAGES_KEPT) break
    toDrop -= sizeOf(history.slice(startIndex, endIndex))
    from = endIndex
  }
  return from === 0 ? history : ensureFirstMessageIsUser(history.slice(from))
}

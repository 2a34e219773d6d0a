import { resolveInputWindow, type TokenLimits } from '@shared/data/model'

/** How the window of a model is divided. */

/**
 * What most models hold that nobody knows anything of. Without any limit a long chat with them would end in an error that
 * comes back with every question.
 */
const USUAL_WINDOW = 128_000

export const assumeInputWindow = (model: TokenLimits): number => resolveInputWindow(model) ?? USUAL_WINDOW

/** Share of the window that one output of a tool may fill. */
const IN_FLIGHT_TOOL_OUTPUT_WINDOW_RATIO = 0.25
const CHARS_PER_TOKEN = 3
const MIN_IN_FLIGHT_TRUNCATE_THRESHOLD = 4000
/** The answer needs room, too, and services count otherwise than we do. */
export const SLIDING_WINDOW_RATIO = 0.9
export const CONTEXT_COMPACT_TRIGGER_RATIO = 0.8
export const CONTEXT_COMPACT_KEEP_BUDGET_RATIO = 0.3

/** In characters. Outputs of tools that are longer are put aside while an answer is made. */
export function resolveInFlightTruncateThreshold(configured: number, contextWindow: number): number {
  const budget = Math.floor(contextWindow * IN_FLIGHT_TOOL_OUTPUT_WINDOW_RATIO * CHARS_PER_TOKEN)
  return Math.max(MIN_IN_FLIGHT_TRUNCATE_THRESHOLD, Math.min(configured, budget))
}

// ---- the model that writes summaries ---------------------------------------------------------------------

const COMPRESSION_MIN_OUTPUT_TOKENS = 1024
const COMPRESSION_MAX_OUTPUT_TOKENS = 8192
const COMPRESSION_OUTPUT_WINDOW_RATIO = 0.1
const COMPACTION_MIN_INPUT_BUDGET = 2000
const COMPACTION_INPUT_SAFETY_RATIO = 0.9

export function resolveCompressionOutputTokens(contextWindow?: number | null): number {
  if (!contextWindow || !Number.isFinite(contextWindow) || contextWindow < 0) {
    return COMPRESSION_MIN_OUTPUT_TOKENS
  }
  const share = Math.floor(contextWindow * COMPRESSION_OUTPUT_WINDOW_RATIO)
  const ceiling = Math.max(1, Math.min(COMPRESSION_MAX_OUTPUT_TOKENS, contextWindow - 1))
  return Math.min(ceiling, Math.max(COMPRESSION_MIN_OUTPUT_TOKENS, share))
}

/** What fits into the summarising model beside its answer. */
export function resolveCompressionInputTokens(contextWindow: number): number {
  const room = contextWindow - resolveCompressionOutputTokens(contextWindow)
  return Math.max(COMPACTION_MIN_INPUT_BUDGET, Math.floor(room * COMPACTION_INPUT_SAFETY_RATIO))
}

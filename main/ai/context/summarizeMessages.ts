import type { ChatMessage } from '@shared/ai/chat'
import { sliceByTokens } from '@shared/ai/tokenEstimate'

import { shareThread } from '../../core/shareThread'
import { fromModelMessages, type HistoryMessage } from '../requests/messages/history'
import { toModelPrompt } from '../requests/messages/modelPrompt'
import { resolveCompressionInputTokens, resolveCompressionOutputTokens } from './budgets'
import { createCompressor, summarizeHistory } from './compaction'
import { estimateHistoryMessage } from './estimates'
import { renderPersistedToolOutputs } from './persistedOutputs'
import { getCompactSummaryWrapper } from './prompts'

/** A conversation many times as long as the window is read in so many pieces at most. */
const MAX_PASSES = 8
/** Turning many at once into what models read would hold up everything else. */
const MESSAGES_A_STEP = 50
/** The words around the summary so far, and what the model is told to do. */
const FRAME_TOKENS = 200

/** Piece by piece where not all of it fits the model, each time with what is known from before. */
export async function summarizeMessages(
  messages: ChatMessage[],
  before: string | undefined,
  model: { uniqueModelId: string; contextWindow: number; signal: AbortSignal },
): Promise<string> {
  const { contextWindow, signal } = model
  const maxInputTokens = resolveCompressionInputTokens(contextWindow)
  const outputTokens = resolveCompressionOutputTokens(contextWindow)
  const compressor = createCompressor(model, outputTokens, signal)
  const pieces = await inPieces(messages, maxInputTokens - outputTokens - FRAME_TOKENS)
  let summary = before ?? ''
  for (const piece of pieces) {
    const known: HistoryMessage[] = summary
      ? [{ role: 'user', content: getCompactSummaryWrapper(summary) }]
      : []
    summary = await summarizeHistory([...known, ...piece], compressor, { maxInputTokens })
  }
  return summary
}

async function inPieces(messages: ChatMessage[], budget: number): Promise<HistoryMessage[][]> {
  const pieces: HistoryMessage[][] = [[]]
  let size = 0
  for (let start = 0; start < messages.length; start += MESSAGES_A_STEP) {
    const some = renderPersistedToolOutputs(messages.slice(start, start + MESSAGES_A_STEP))
    for (const message of fromModelMessages(await toModelPrompt(some))) {
      await shareThread()
      const tokens = estimateHistoryMessage(message)
      const isFull = size > 0 && size + tokens > budget
      if (isFull && message.role !== 'tool' && pieces.length < MAX_PASSES) {
        pieces.push([])
        size = 0
      }
      const isTooLong = tokens > budget
      pieces
        .at(-1)!
        .push(isTooLong ? { ...message, content: sliceByTokens(message.content, budget) } : message)
      size += tokens
    }
  }
  return pieces
}

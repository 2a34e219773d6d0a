import { isToolUIPart, type PartEntry } from '@shared/data/message'

import { isAssociatedResultPart, isReasoningMessage } from '../parts/kinds'

export type PlaceholderStatus = 'preparing' | 'thinking' | 'generating' | 'usingTools'

/** What a model is doing, by the latest thing that came from it. */
export function getProcessingPlaceholderStatus(entries: readonly PartEntry[]): PlaceholderStatus {
  for (const { part } of entries.toReversed()) {
    if (isToolUIPart(part)) return 'usingTools'
    if (part.type === 'reasoning') {
      if (part.state === 'streaming' || isReasoningMessage(part)) return 'thinking'
    } else if (part.type === 'text' || part.type === 'data-code' || isAssociatedResultPart(part)) {
      return 'generating'
    }
  }
  return 'preparing'
}

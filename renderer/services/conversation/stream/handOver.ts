import { cacheService } from '@renderer/services/cache/CacheService'
import { loggerService } from '@renderer/services/LoggerService'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { executionStreamOverlayService } from './ExecutionStreamOverlayService'

const logger = loggerService.withContext('handOver')

/**
 * Gives the place of each answer that has ended to its stored message. That it is stored, only the status record tells;
 * the stored messages are read first, so that nothing is missing for a moment.
 */
export function handOverStoredAnswers(
  topicId: string,
  /** Gets the answers as they are shown. */
  readMessages: (answers: readonly UiMessage[]) => Promise<unknown>,
): () => void {
  const key = `topic.stream.statuses.${topicId}` as const
  let isReading = false

  const look = async () => {
    const stored = findStoredAnswers(topicId)
    if (isReading || stored.length === 0) return
    isReading = true
    try {
      await readMessages(stored)
      for (const { id } of stored) executionStreamOverlayService.disposeOverlay(topicId, id)
    } catch (error) {
      // What was said stays on screen.
      return logger.warn('Failed to read the messages after an answer', error)
    } finally {
      isReading = false
    }
    // Another answer may have ended meanwhile.
    if (findStoredAnswers(topicId).some(({ id }) => !stored.some((known) => known.id === id))) void look()
  }

  const onChange = () => void look()
  const stops = [
    executionStreamOverlayService.subscribe(topicId, onChange),
    cacheService.subscribe(key, onChange),
  ]
  onChange()
  return () => stops.forEach((stop) => stop())
}

/** What is shown as live, and isn't among the answers that are still coming. */
function findStoredAnswers(topicId: string): UiMessage[] {
  const record = cacheService.getShared(`topic.stream.statuses.${topicId}`)
  if (!record) return []
  const coming = new Set(record.activeExecutions.map(({ anchorMessageId }) => anchorMessageId))
  return executionStreamOverlayService.getView(topicId).liveAssistants.filter(({ id }) => !coming.has(id))
}

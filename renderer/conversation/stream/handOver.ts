import { cacheService } from '@renderer/services/cache/CacheService'
import { loggerService } from '@renderer/services/LoggerService'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { executionStreamOverlayService } from './ExecutionStreamOverlayService'

const logger = loggerService.withContext('handOver')

/** A read that fails is tried again after so many milliseconds; what was said stays on screen meanwhile. */
const RETRY_MS = 1000

/**
 * Gives the place of each answer that has ended to its stored message. That it is stored, only the status record tells;
 * the stored messages are read first, so that nothing is missing for a moment.
 */
export function handOverStoredAnswers(
  topicId: string,
  /** Gets the answers as they are shown, and resolves to the messages as they are stored. */
  readMessages: (answers: readonly UiMessage[]) => Promise<readonly UiMessage[]>,
): () => void {
  let isReading = false
  let isStopped = false
  let retryTimer: number | undefined

  const look = async () => {
    const ended = findStoredAnswers(topicId)
    if (isReading || ended.length === 0) return
    isReading = true
    clearTimeout(retryTimer)
    try {
      const messages = await readMessages(ended)
      // A list that could not be read again still has the answer as it was reserved.
      const waiting = new Set(
        messages.filter(({ metadata }) => metadata?.status === 'pending').map(({ id }) => id),
      )
      for (const { id } of ended)
        if (!waiting.has(id)) executionStreamOverlayService.disposeOverlay(topicId, id)
    } catch (error) {
      logger.warn('Failed to read the messages after an answer', error)
    }
    isReading = false
    // Whoever shows the topic next goes on.
    if (isStopped) return
    const left = findStoredAnswers(topicId)
    // One of several models may have ended meanwhile; its answer need not wait.
    if (left.some(({ id }) => !ended.some((answer) => answer.id === id))) void look()
    else if (left.length > 0) retryTimer = window.setTimeout(onChange, RETRY_MS)
  }
  const onChange = () => void look()

  const stops = [
    executionStreamOverlayService.subscribe(topicId, onChange),
    cacheService.subscribe(`topic.stream.statuses.${topicId}`, onChange),
    () => {
      isStopped = true
      clearTimeout(retryTimer)
    },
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

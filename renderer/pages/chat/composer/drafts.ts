import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('Drafts')

/** What is written and not sent, by topic. It is there again after a restart. */
const keyOf = (topicId: string) => `zentri.draft.${topicId}`

export const readDraft = (topicId: string): string => localStorage.getItem(keyOf(topicId)) ?? ''

export function keepDraft(topicId: string, text: string): void {
  try {
    if (text) localStorage.setItem(keyOf(topicId), text)
    else localStorage.removeItem(keyOf(topicId))
  } catch (error) {
    // The browser has room for fifty of the longest. The text stays in its field.
    logger.warn('Failed to keep a draft', error)
  }
}

import type { Message } from '@shared/data/message'
import { isBlankUserTurn, toContentRole } from '@shared/data/message/content'
import { hasClearContextPart } from '@shared/data/message/parts'
import { isDataApiNotFoundError } from '@shared/data/api/errors'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useTopic')

const MESSAGES_PAGE_SIZE = 200

/** A stored message as pages hand it around. */
type ConvertedMessage = ReturnType<typeof convertSharedMessage>

function convertSharedMessage(message: Message, assistantId: string) {
  const { id, topicId, role, status, data, createdAt, updatedAt, parentId, modelId } = message
  const { messageSnapshot, stats } = message
  return {
    id,
    assistantId,
    topicId,
    role: toContentRole(role),
    status,
    parts: data.parts ?? [],
    createdAt,
    updatedAt,
    parentId: parentId ?? undefined,
    modelId: modelId ?? undefined,
    ...(messageSnapshot && { messageSnapshot }),
    ...(stats && { stats }),
  }
}

/**
 * The conversation of a topic from its beginning, each question with all its answers. Whole pages are read, from
 * the newest on, until there are `maxMessages`. A topic that is gone has none.
 */
export async function getTopicMessages(
  topicId: string,
  { maxMessages = Infinity }: { maxMessages?: number } = {},
): Promise<ConvertedMessage[]> {
  const pages: ConvertedMessage[][] = []
  let assistantId: string | undefined
  let count = 0
  let cursor: string | undefined
  try {
    do {
      const query = { limit: MESSAGES_PAGE_SIZE, includeSiblings: true, cursor }
      const page = await dataApiService.get('/topics/:topicId/messages', { params: { topicId }, query })
      const owner = (assistantId ??= page.assistantId ?? '')
      const messages = page.items
        .flatMap(({ message, siblingsGroup = [] }) => [message, ...siblingsGroup])
        .filter(isRenderable)
        .map((message) => convertSharedMessage(message, owner))
      pages.unshift(messages)
      count += messages.length
      cursor = page.nextCursor
    } while (cursor && count < maxMessages)
    return pages.flat()
  } catch (error) {
    if (isDataApiNotFoundError(error)) {
      logger.debug(`Topic ${topicId} not found in Data API, returning empty`)
      return []
    }
    logger.error(`Failed to fetch messages from Data API for topic ${topicId}:`, error)
    throw error
  }
}

/** Context boundaries and questions that nobody has written yet are no part of what was said. */
const isRenderable = ({ role, status, data: { parts = [] } }: Message): boolean =>
  !hasClearContextPart(parts) && !isBlankUserTurn({ role, status, parts })

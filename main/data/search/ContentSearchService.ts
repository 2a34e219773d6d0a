import {
  type ContentSearchGroup,
  type ContentSearchResult,
  type ContentSource,
  ContentSourceSchema,
} from '@shared/data/search'

import { loggerService } from '../../core/logger'
import { agentSessionMessageService } from '../agent/AgentSessionMessageService'
import { messageService } from '../message/MessageService'
import { registerDataService } from '../registry'
import { withSourceContext } from './errors'

const logger = loggerService.withContext('DataApi:ContentSearchService')

const CONTENT_SEARCH_MAX_LIMIT_PER_SOURCE = 200

interface ContentSearchQuery {
  q: string
  /** Absent: all. */
  sources?: ContentSource[]
  topicId?: string
  sessionId?: string
  /** ISO 8601. */
  createdAtFrom?: string
  limitPerSource?: number
  cursors?: Partial<Record<ContentSource, string>>
}

/** Finds messages by their text, in conversations and in the sessions of agents. */
export class ContentSearchService {
  async search(query: ContentSearchQuery): Promise<ContentSearchResult> {
    const { q, sources = ContentSourceSchema.options } = query
    const groups: ContentSearchGroup[] = []
    for (const source of ContentSourceSchema.options) {
      if (sources.includes(source)) groups.push(await this.searchContentSource(source, query))
    }
    return { query: q, groups }
  }

  private async searchContentSource(
    sourceType: ContentSource,
    { q, topicId, sessionId, createdAtFrom, limitPerSource = 50, cursors }: ContentSearchQuery,
  ): Promise<ContentSearchGroup> {
    const limit = Math.min(limitPerSource, CONTENT_SEARCH_MAX_LIMIT_PER_SOURCE)
    const search = { q, limit, cursor: cursors?.[sourceType], createdAtFrom }
    try {
      return sourceType === 'topic-message'
        ? { sourceType, ...(await messageService.search({ ...search, topicId })) }
        : { sourceType, ...(await agentSessionMessageService.search({ ...search, sessionId })) }
    } catch (error) {
      logger.error('content search source failed', { sourceType, error })
      throw withSourceContext(sourceType, error)
    }
  }
}

export const contentSearchService = new ContentSearchService()
registerDataService('ContentSearchService', contentSearchService)

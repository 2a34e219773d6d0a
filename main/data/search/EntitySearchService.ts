import type { EntitySearchHit } from '@shared/data/entity'
import { type EntitySearchResult, type SearchedEntity, SearchedEntitySchema } from '@shared/data/search'

import { loggerService } from '../../core/logger'
import { agentService } from '../agent/AgentService'
import { agentSessionService } from '../agent/AgentSessionService'
import { assistantDataService } from '../assistant/AssistantDataService'
import { knowledgeBaseService } from '../knowledge/KnowledgeBaseService'
import { registerDataService } from '../registry'
import { topicService } from '../topic/TopicService'
import { withTypeContext } from './errors'

const logger = loggerService.withContext('DataApi:EntitySearchService')

const ENTITY_SEARCH_DEFAULT_LIMIT_PER_TYPE = 20
const MAX_LIMIT_PER_TYPE = 200

interface EntitySearchQuery {
  q: string
  /** Absent: all. */
  types?: SearchedEntity[]
  /** ISO 8601. */
  updatedAtFrom?: string
  limitPerType?: number
}

/** Finds things by their names. Each type is searched by the service that owns it. */
export class EntitySearchService {
  search(query: EntitySearchQuery): EntitySearchResult {
    const { q, types = SearchedEntitySchema.options, updatedAtFrom } = query
    const limit = Math.min(query.limitPerType ?? ENTITY_SEARCH_DEFAULT_LIMIT_PER_TYPE, MAX_LIMIT_PER_TYPE)
    const search = {
      q,
      limit,
      updatedAtFrom: updatedAtFrom === undefined ? undefined : Date.parse(updatedAtFrom),
    }
    const wanted = SearchedEntitySchema.options.filter((type) => types.includes(type))
    return { query: q, groups: wanted.map((type) => ({ type, items: searchType(type, search) })) }
  }
}

export const entitySearchService = new EntitySearchService()
registerDataService('EntitySearchService', entitySearchService)

interface Owner {
  search(query: { q: string; limit: number; updatedAtFrom?: number }): EntitySearchHit[]
}

const OWNERS: Record<SearchedEntity, Owner> = {
  assistant: assistantDataService,
  agent: agentService,
  topic: topicService,
  session: agentSessionService,
  'knowledge-base': knowledgeBaseService,
}

function searchType(type: SearchedEntity, query: Parameters<Owner['search']>[0]): EntitySearchHit[] {
  try {
    return OWNERS[type].search(query)
  } catch (error) {
    logger.error('entity search type failed', { type, error })
    throw withTypeContext(type, error)
  }
}

import type { EntitySearchHit } from '@shared/data/entity'
import { type EntitySearchResult, type SearchedEntity, SearchedEntitySchema } from '@shared/data/search'

import { loggerService } from '../../../services/core/logger'
import { getDataService, registerDataService } from '../registry'
import { withTypeContext } from './errors'

const logger = loggerService.withContext('DataApi:EntitySearchService')

declare module '../registry' {
  interface DataServices {
    EntitySearchService: EntitySearchService
  }
}

const ENTITY_SEARCH_DEFAULT_LIMIT_PER_TYPE = 20
const MAX_LIMIT_PER_TYPE = 200

export interface EntitySearchQuery {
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

const OWNERS: Record<SearchedEntity, string> = {
  assistant: 'AssistantDataService',
  agent: 'AgentService',
  topic: 'TopicService',
  session: 'AgentSessionService',
  'knowledge-base': 'KnowledgeBaseService',
}

function searchType(type: SearchedEntity, query: Parameters<Owner['search']>[0]): EntitySearchHit[] {
  try {
    return findOwner(type)?.search(query) ?? []
  } catch (error) {
    logger.error('entity search type failed', { type, error })
    throw withTypeContext(type, error)
  }
}

function findOwner(type: SearchedEntity): Owner | undefined {
  try {
    return getDataService(OWNERS[type] as never)
  } catch {
    // Nothing of this type can exist where its service isn't there.
    return undefined
  }
}

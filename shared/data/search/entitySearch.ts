import { z } from 'zod'

import type { EntitySearchHit } from '../entity'

export const SearchedEntitySchema = z.enum(['assistant', 'agent', 'topic', 'session', 'knowledge-base'])
export type SearchedEntity = z.infer<typeof SearchedEntitySchema>

/** Results in groups by type; each begins with the entity that was changed last. */
export interface EntitySearchResult {
  query: string
  groups: { type: SearchedEntity; items: EntitySearchHit[] }[]
}

import { z } from 'zod'

import type { EntitySearchHit } from '../entity'

export const SearchedEntitySchema = z.enum(['assistant', 'agent', 'topic', 'session', 'knowledge-base'])
export type SearchedEntity = z.infer<typeof SearchedEntitySchema>

/** Each group begins with what was changed last. */
export interface EntitySearchResult {
  query: string
  groups: { type: SearchedEntity; items: EntitySearchHit[] }[]
}

import type { EntityType } from '../entity'

/** Marks one entity as pinned. The pins of each entity type have an order of their own. */
export interface Pin {
  id: string
  entityType: EntityType
  entityId: string
  orderKey: string
  createdAt: string
  updatedAt: string
}

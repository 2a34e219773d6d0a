import { z } from 'zod'

import { UniqueModelIdSchema } from './model/uniqueModelId'

/** Types of entities that can be pinned, grouped or tagged. */
export const EntityTypeSchema = z.enum(['assistant', 'topic', 'model', 'agent', 'knowledge', 'session'])
export type EntityType = z.infer<typeof EntityTypeSchema>

/** A UUID, or for a model its unique model id. */
const EntityIdSchema = z.union([z.uuid(), UniqueModelIdSchema])

export const EntityRefSchema = z.strictObject({ entityType: EntityTypeSchema, entityId: EntityIdSchema })
export type EntityRef = z.infer<typeof EntityRefSchema>

/** An entity found by its name, whatever its type; `target` says what to open. */
export interface EntitySearchHit<Type extends string = string, Target = Record<string, string>> {
  type: Type
  id: string
  title: string
  subtitle?: string
  emoji?: string
  updatedAt: string
  target: Target
}

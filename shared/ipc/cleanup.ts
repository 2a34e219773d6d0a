import { z } from 'zod'

import { defineRoute } from './define'

const cleanupGroupSchema = z.enum(['normal_cache', 'site_data', 'orphaned_data', 'legacy_v1'])
/** Groups of data that can be deleted. "legacy_v1" is what the previous generation of the application has left. */
export type CleanupGroup = z.infer<typeof cleanupGroupSchema>

const sizeSnapshotSchema = z.object({
  /** Null when nothing could be measured. */
  bytes: z.number().nullable(),
  accuracy: z.enum(['exact', 'estimated', 'unavailable']),
  completeness: z.enum(['complete', 'partial']),
})
export type SizeSnapshot = z.infer<typeof sizeSnapshotSchema>

const cleanupResultSchema = z.object({
  group: cleanupGroupSchema,
  status: z.enum(['cleared', 'not_found', 'failed', 'skipped', 'partial']),
})
export type CleanupGroupResult = z.infer<typeof cleanupResultSchema>

const groups = z.object({ groups: z.array(cleanupGroupSchema) })

export const cleanupRoutes = {
  /** False while the data of the previous generation may still be imported; they can't be deleted then. */
  'app.cache_cleanup.offers_legacy': defineRoute({ input: z.void(), output: z.boolean() }),
  /** How much space each group takes. */
  'app.cache_cleanup.inspect': defineRoute({
    input: groups,
    output: z.object({
      results: z.array(z.object({ group: cleanupGroupSchema, size: sizeSnapshotSchema })),
    }),
  }),
  'app.cache_cleanup.run': defineRoute({
    input: groups,
    output: z.object({ results: z.array(cleanupResultSchema) }),
  }),
}

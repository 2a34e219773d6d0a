import { z } from 'zod'

import { CleanupPolicySchema, SafeNameSchema } from './fileEntry'
import { AbsoluteFilePathSchema, Base64StringSchema, SafeExtSchema, UrlStringSchema } from './fileSchemas'

const cleanupPolicy = CleanupPolicySchema

/** Sources from which the file store can create a file. */
export const createInternalEntryInputSchema = z.discriminatedUnion('source', [
  z.strictObject({
    source: z.literal('bytes'),
    data: z.instanceof(Uint8Array),
    name: SafeNameSchema,
    ext: SafeExtSchema.nullable(),
    cleanupPolicy,
  }),
  z.strictObject({
    source: z.literal('base64'),
    data: Base64StringSchema,
    name: SafeNameSchema.optional(),
    cleanupPolicy,
  }),
  z.strictObject({ source: z.literal('path'), path: AbsoluteFilePathSchema, cleanupPolicy }),
  z.strictObject({ source: z.literal('url'), url: UrlStringSchema, cleanupPolicy }),
])
export type CreateInternalEntryInput = z.input<typeof createInternalEntryInputSchema>

/** A file that stays where the user keeps it. */
export const ensureExternalEntryInputSchema = z.strictObject({
  externalPath: AbsoluteFilePathSchema,
  cleanupPolicy,
})
export type EnsureExternalEntryInput = z.input<typeof ensureExternalEntryInputSchema>

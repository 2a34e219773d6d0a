import { z } from 'zod'

import { AbsoluteFilePathSchema, SafeExtSchema } from './fileSchemas'

/** The name of an entry, without extension. Renames and copies make file names of it. */
export const SafeNameSchema = z
  .string()
  .min(1)
  .max(255)
  .refine((name) => !name.includes('\0'), 'Name must not contain null bytes')
  .refine((name) => !/[\\/]/.test(name), 'Name must not contain path separators')
  .refine((name) => !/^(?:\s+|\.\.?)$/.test(name), 'Name must not be blank, "." or ".."')

/**
 * "manual" stays until the user deletes it; the other goes once nothing refers to it any more. A policy is only
 * ever raised to "manual": somebody asked to keep the file.
 */
export const CleanupPolicySchema = z.enum(['manual', 'delete_when_unreferenced'])
export type CleanupPolicy = z.infer<typeof CleanupPolicySchema>

/** The SHA-256 of the bytes. */
export const ContentHashSchema = z.string().regex(/^[\da-f]{64}$/)

const common = {
  /** Also names the stored bytes. */
  id: SafeNameSchema,
  name: SafeNameSchema,
  /** Without the dot. */
  ext: SafeExtSchema.nullable(),
  cleanupPolicy: CleanupPolicySchema,
  /** Milliseconds since 1970, like all times of a file. */
  createdAt: z.number(),
  updatedAt: z.number(),
}

/** A file in the application's own store. */
export const InternalEntrySchema = z.object({
  ...common,
  origin: z.literal('internal'),
  size: z.int().nonnegative(),
  /** Null while unknown or while new bytes are being written. */
  contentHash: ContentHashSchema.nullable(),
  /** Only in the trash. */
  deletedAt: z.number().optional(),
})

/** A file that stays where the user keeps it. */
const ExternalEntrySchema = z.object({
  ...common,
  origin: z.literal('external'),
  externalPath: AbsoluteFilePathSchema,
})

export const FileEntrySchema = z.discriminatedUnion('origin', [InternalEntrySchema, ExternalEntrySchema])
export type FileEntry = z.infer<typeof FileEntrySchema>

/** The file store draws the id of an internal entry, under which it has written the bytes. */
export const CreateFileEntryRowSchema = z.discriminatedUnion('origin', [
  InternalEntrySchema.omit({ createdAt: true, updatedAt: true, deletedAt: true }).extend({
    contentHash: ContentHashSchema.nullish(),
  }),
  ExternalEntrySchema.omit({ id: true, createdAt: true, updatedAt: true }),
])
export type CreateFileEntryRow = z.input<typeof CreateFileEntryRowSchema>

export const FileEntrySortKeySchema = z.enum(['name', 'updatedAt', 'size', 'ext', 'createdAt'])
export type FileEntrySortKey = z.infer<typeof FileEntrySortKeySchema>

export interface FileEntryStats {
  activeTotal: number
  trashTotal: number
  /** Of the files outside the trash. */
  extCounts: { ext: string | null; count: number }[]
}

import { z } from 'zod'

import { AbsoluteFilePathSchema, SafeExtSchema } from './fileSchemas'

/** Name of a file entry, without extension. Renames and copies use it as a file name. */
export const SafeNameSchema = z
  .string()
  .min(1)
  .max(255)
  .refine((name) => !name.includes('\0'), 'Name must not contain null bytes')
  .refine((name) => !/[\\/]/.test(name), 'Name must not contain path separators')
  .refine((name) => !/^(?:\s+|\.\.?)$/.test(name), 'Name must not be blank, "." or ".."')

/**
 * When a file is deleted: only by the user ("manual"), or once nothing refers to it any more. A policy only ever
 * changes to "manual", when somebody asks to keep the file.
 */
export const CleanupPolicySchema = z.enum(['manual', 'delete_when_unreferenced'])
export type CleanupPolicy = z.infer<typeof CleanupPolicySchema>

/** The SHA-256 of the bytes. */
export const ContentHashSchema = z.string().regex(/^[\da-f]{64}$/)

const common = {
  /** Also the name under which the content is stored. */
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
  /** Set only in the trash. */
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

/** The file store chooses the id of an internal entry, because it has already written the content under it. */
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
  /** Number of files by extension, without those in the trash. */
  extCounts: { ext: string | null; count: number }[]
}

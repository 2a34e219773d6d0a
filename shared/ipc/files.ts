import { z } from 'zod'

import { FilePathHandleSchema, FileVersionSchema, PhysicalFileMetadataSchema } from '../data/file'
import { defineRoute } from './define'

const bytes = z.instanceof(Uint8Array)

export const fileRoutes = {
  /** `version` belongs to exactly these bytes. */
  'file.read': defineRoute({
    input: z.strictObject({
      handle: FilePathHandleSchema,
      options: z.discriminatedUnion('mode', [
        z.strictObject({ mode: z.literal('full'), encoding: z.literal('binary') }),
        z.strictObject({
          mode: z.literal('range'),
          offset: z.int().nonnegative(),
          length: z.int().positive(),
        }),
      ]),
    }),
    output: z.object({ content: bytes, mime: z.string(), version: FileVersionSchema }),
  }),
  /** Refused with `fileErrorCodes.staleVersion` when somebody else has changed the file. */
  'file.write_if_unchanged': defineRoute({
    input: z.strictObject({ handle: FilePathHandleSchema, data: bytes, expectedVersion: FileVersionSchema }),
    output: FileVersionSchema,
  }),
  /** Null when there is nothing at that place. */
  'file.get_metadata': defineRoute({
    input: FilePathHandleSchema,
    output: PhysicalFileMetadataSchema.nullable(),
  }),
}

export const fileErrorCodes = {
  staleVersion: 'FILE_STALE_VERSION',
  /** The bytes are on the disk, their record isn't complete yet. */
  committedMetadataPending: 'FILE_COMMITTED_METADATA_PENDING',
} as const

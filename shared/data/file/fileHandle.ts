import { z } from 'zod'

import { AbsoluteFilePathSchema, type FileVersion } from './fileSchemas'

/** How pages refer to a file: by its entry in the file store, or by its path. */
export const FileHandleSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('entry'), entryId: z.string().min(1) }),
  z.strictObject({ kind: z.literal('path'), path: AbsoluteFilePathSchema }),
])
export type FileHandle = z.infer<typeof FileHandleSchema>

/** Throws when the path isn't absolute. */
export const createFilePathHandle = (path: string): FileHandle => ({
  kind: 'path',
  path: AbsoluteFilePathSchema.parse(path),
})

export const isSameVersion = (a: FileVersion, b: FileVersion): boolean =>
  a.mtime === b.mtime && a.size === b.size

import { z } from 'zod'

import { AbsoluteFilePathSchema } from './fileSchemas'

/** Names a file for the typed routes: here by where it lies on the disk. */
export const FilePathHandleSchema = z.strictObject({ kind: z.literal('path'), path: AbsoluteFilePathSchema })
export type FilePathHandle = z.infer<typeof FilePathHandleSchema>

/** Throws when the path isn't absolute. */
export const createFilePathHandle = (path: string): FilePathHandle => ({
  kind: 'path',
  path: AbsoluteFilePathSchema.parse(path),
})

/** "file:///C:/a%20b" is "C:/a b", "file://server/share" is "//server/share". */
export function fileUrlToPath(url: string | URL): string {
  const { host, pathname } = new URL(url)
  const path = decodeURIComponent(pathname).replace(/^\/(?=[A-Za-z]:)/, '')
  return host ? `//${host}${path}` : path
}

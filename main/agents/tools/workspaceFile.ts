import { constants } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { isPathInside } from '../../core/fs'
import { isMissing } from '../../files/pathGuards'
import { mimeTypeOf } from '../../core/mimeTypes'

const MAX_FILE_SIZE_BYTES = 20 * 1024 * 1024

interface WorkspaceFile {
  filename: string
  mediaType: string
  content: Buffer
}

/** A file that leaves the workspace: only one that really lies in it, also when a link leads there. */
export async function resolveWorkspaceFile(workspace: string, requested: string): Promise<WorkspaceFile> {
  const missing = (message: string) => (error: unknown) => {
    throw isMissing(error) ? new Error(message, { cause: error }) : error
  }
  const notFound = missing(`File not found in workspace: ${requested}`)
  const wanted = path.resolve(workspace, requested)
  const root = await fs.realpath(workspace).catch(missing(`Session workspace is unavailable: ${workspace}`))
  const file = await fs.realpath(wanted).catch(notFound)
  if (!isPathInside(file, root)) throw new Error(`Path is outside the workspace: ${requested}`)
  // A pipe would be waited for without end.
  const flags = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)
  await using handle = await fs.open(file, flags).catch(notFound)
  const stats = await handle.stat()
  if (!stats.isFile()) throw new Error(`Not a regular file: ${requested}`)
  const refuseLarge = (size: number) => {
    if (size <= MAX_FILE_SIZE_BYTES) return
    throw new Error(`File exceeds the ${MAX_FILE_SIZE_BYTES} byte limit (${size} bytes): ${requested}`)
  }
  refuseLarge(stats.size)
  const content = await handle.readFile()
  refuseLarge(content.length)
  return { filename: path.basename(wanted), mediaType: mimeTypeOf(wanted), content }
}

import fs from 'node:fs/promises'
import path from 'node:path'

import { AbsoluteFilePathSchema } from '@shared/data/file'

import { isNodeError, isPathInside, normalizeForComparison } from '../core/fs'
import { stat } from './fileOperations'

type PathStatus = { ok: true; kind: 'directory' | 'file' } | { ok: false; reason: 'missing' | 'inaccessible' }

export async function getPathStatus(target: string): Promise<PathStatus> {
  if (!target.trim() || !AbsoluteFilePathSchema.safeParse(target).success) {
    return { ok: false, reason: 'missing' }
  }
  try {
    const { isDirectory } = await stat(target)
    return { ok: true, kind: isDirectory ? 'directory' : 'file' }
  } catch (error) {
    return { ok: false, reason: isMissing(error) ? 'missing' : 'inaccessible' }
  }
}

/** The path of something below the base directory, as a page may name it; refuses every way out. */
export function resolveAndValidatePath(baseDirectory: string, relativePath: string): string {
  const base = path.resolve(baseDirectory)
  const target = path.resolve(base, relativePath)
  const inside = normalizeForComparison(base)
  const prefix = inside.endsWith(path.sep) ? inside : inside + path.sep
  if (!normalizeForComparison(target).startsWith(prefix)) {
    throw new Error('Invalid file path: path traversal detected')
  }
  return target
}

/** `isPathInside` with all links followed, for whatever must not be reached through one. */
export async function isRealPathInside(childPath: string, parentPath: string): Promise<boolean> {
  return isPathInside(await nearestExistingRealPath(childPath), await nearestExistingRealPath(parentPath))
}

/** With all links followed. What doesn't exist yet would come to lie in the folder that does. */
export async function nearestExistingRealPath(target: string): Promise<string> {
  const absolute = path.resolve(target)
  try {
    return await fs.realpath(absolute)
  } catch (error) {
    const folder = path.dirname(absolute)
    if (!isMissing(error)) throw error
    if (folder === absolute) return absolute
    // A link to nothing: whoever writes through it makes what it points to.
    const destination = await fs.readlink(absolute).catch(() => undefined)
    if (destination !== undefined) return nearestExistingRealPath(path.resolve(folder, destination))
    return path.join(await nearestExistingRealPath(folder), path.basename(absolute))
  }
}

/** Whether the error says that there is nothing at the path. */
export const isMissing = (error: unknown): boolean =>
  isNodeError(error, 'ENOENT') || isNodeError(error, 'ENOTDIR')

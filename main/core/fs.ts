import { lstatSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { kindOf } from '@shared/errors/failureKinds'
// Imported from this file alone: the whole runtime would be loaded twice when an installed program starts.
import { getPath } from '@runtime/instance/system'

import { loggerService } from './logger'
import { isLinux, isMac } from './platform'

const logger = loggerService.withContext('PathGuards')

/** Whether an error is the system's own with this code, such as "ENOENT". */
export function isNodeError(error: unknown, code: string): error is NodeJS.ErrnoException {
  return error instanceof Error && (error as NodeJS.ErrnoException).code === code
}

export const isDiskFull = (error: unknown): boolean => error instanceof Error && kindOf(error) === 'disk_full'

interface FileFacts {
  isFile: boolean
  isDirectory: boolean
  /** In milliseconds. */
  modifiedAt: number
  size: number
}

/** Reads the facts of a file without following links. Fails for a missing path. */
export async function lstat(target: string): Promise<FileFacts> {
  const stats = await fs.lstat(target)
  return {
    isFile: stats.isFile(),
    isDirectory: stats.isDirectory(),
    modifiedAt: stats.mtimeMs,
    size: stats.size,
  }
}

/** Whether a path exists, even if it is a link to a missing file. */
export const isThere = (place: string): boolean => lstatSync(place, { throwIfNoEntry: false }) !== undefined

/** Whether a path is a folder, or a link to one. */
export const isFolder = (place: string): Promise<boolean> =>
  fs.stat(place).then(
    (stats) => stats.isDirectory(),
    () => false,
  )

/** The file's text, or null when there is no such file. */
export async function readOrNull(file: string): Promise<string | null> {
  try {
    return await fs.readFile(file, 'utf8')
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return null
    throw error
  }
}

/** Replaces a leading "~" by the user's home folder. */
export function expandHome(text: string): string {
  return /^~(?=$|[/\\])/.test(text) ? path.join(getPath('home', ''), text.slice(1)) : text
}

/**
 * Normalizes a path, so that two paths of one file are equal even if the file system ignores letter case or accent
 * forms.
 */
export function normalizeForComparison(target: string): string {
  const absolute = path.resolve(target)
  if (isLinux) return absolute
  return (isMac ? absolute.normalize() : absolute).toLowerCase()
}

/** Whether the child is the parent or lies below it. Only the paths are compared; links are not followed. */
export function isPathInside(childPath: string, parentPath: string): boolean {
  try {
    const relative = path.relative(normalizeForComparison(parentPath), normalizeForComparison(childPath))
    // "..keys" is a name like any other.
    return relative !== '..' && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative)
  } catch (error) {
    logger.error('Failed to check path relationship:', error)
    return false
  }
}

import { untilFree } from '../../core/atomicFiles/heldFiles'
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('McpPackageService')

/** A folder directly in `basePath`, whatever a package calls itself. */
export function ensurePathWithin(basePath: string, targetPath: string): string {
  const resolved = path.resolve(targetPath)
  // What has to be put right on the way leads through other folders.
  if (path.dirname(resolved) !== path.resolve(basePath) || resolved !== targetPath) {
    throw new Error('Path traversal detected: target path must be direct child of base directory')
  }
  return resolved
}

/**
 * Puts a new folder in the place of `destination`. `fill` works beside it, so that a failure changes nothing; after a
 * crash `restorePackageFolders` finds the old one or the new one, whole.
 */
export async function replacePackageDirectory(
  destination: string,
  fill: (folder: string) => Promise<void>,
): Promise<void> {
  const id = randomUUID()
  const staged = `${destination}.staged-${id}`
  const backup = `${destination}.backup-${id}`
  try {
    await fs.mkdir(staged)
    await fill(staged)
    const hadOne = existsSync(destination)
    if (hadOne) await rename(destination, backup)
    try {
      await rename(staged, destination)
    } catch (error) {
      if (hadOne) await rename(backup, destination)
      throw error
    }
  } catch (error) {
    await remove(staged)
    throw error
  }
  await remove(backup)
}

const rename = (from: string, to: string): Promise<void> => untilFree(() => fs.rename(from, to))

const LEFTOVER = /^(server-.+)\.(staged|backup)-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/

/** The program may have ended in the middle of an installation. */
export async function restorePackageFolders(basePath: string): Promise<void> {
  for (const name of await fs.readdir(basePath)) {
    const [, original, kind] = LEFTOVER.exec(name) ?? []
    if (!original) continue
    const leftover = path.join(basePath, name)
    const place = path.join(basePath, original)
    if (kind === 'backup' && !existsSync(place)) await rename(leftover, place)
    else await remove(leftover)
  }
}

async function remove(folder: string): Promise<void> {
  try {
    await fs.rm(folder, { recursive: true, force: true })
  } catch (error) {
    logger.warn(`Failed to remove old MCP package directory: ${folder}`, error)
  }
}

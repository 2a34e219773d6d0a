import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { untilFree } from '../../core/atomicFiles/heldFiles'
import { recoverFolders } from '../../core/atomicFiles/replaceFolder'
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

/** What earlier versions of the program have left when they ended in the middle of an installation. */
const EARLIER_LEFTOVER = /^(server-.+)\.(staged|backup)-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/

/** The program may have ended in the middle of an installation. */
export async function restorePackageFolders(basePath: string): Promise<void> {
  await recoverFolders(basePath)
  for (const name of await fs.readdir(basePath)) {
    const [, original, kind] = EARLIER_LEFTOVER.exec(name) ?? []
    if (!original) continue
    const leftover = path.join(basePath, name)
    const place = path.join(basePath, original)
    if (kind === 'backup' && !existsSync(place)) await untilFree(() => fs.rename(leftover, place))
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

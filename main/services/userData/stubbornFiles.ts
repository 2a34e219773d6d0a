import { chmodSync, lstatSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import path from 'node:path'

import { untilFree, untilFreeSync } from '../../core/atomicFiles/heldFiles'
import { isNodeError } from '../../core/fs'
import { isWin } from '../../core/platform'

/** Removing and renaming what resists. */

const PATIENCE_MS = 5000
const REMOVAL = { recursive: true, force: true, maxRetries: 3, retryDelay: 100 } as const

export const renameStubborn = (from: string, to: string, patienceMs = PATIENCE_MS): Promise<void> =>
  untilFree(() => rename(from, to), patienceMs)

export const renameStubbornSync = (from: string, to: string): void =>
  untilFreeSync(() => renameSync(from, to), PATIENCE_MS)

/** Removes it with everything below, read-only folders too; of a link only the link. */
export async function removeTree(target: string): Promise<void> {
  const remove = () => untilFree(() => rm(target, REMOVAL), PATIENCE_MS)
  try {
    await remove()
  } catch (error) {
    if (!unlockFolders(target, error)) throw error
    await remove()
  }
}

export function removeTreeSync(target: string): void {
  const remove = () => untilFreeSync(() => rmSync(target, REMOVAL), PATIENCE_MS)
  try {
    remove()
  } catch (error) {
    if (!unlockFolders(target, error)) throw error
    remove()
  }
}

/** Tools such as package caches protect their folders against changes, and so against being removed. */
function unlockFolders(target: string, error: unknown): boolean {
  if (isWin || !isNodeError(error, 'EACCES') || !lstatSync(target).isDirectory()) return false
  chmodSync(target, 0o700)
  for (const entry of readdirSync(target, { withFileTypes: true })) {
    if (entry.isDirectory()) unlockFolders(path.join(target, entry.name), error)
  }
  return true
}

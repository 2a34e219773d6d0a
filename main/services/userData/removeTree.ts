import { chmodSync, lstatSync, readdirSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'

import { isNodeError } from '../core/fs'
import { isWin } from '../core/platform'

/** Windows lets nobody remove what a program that is just ending still has open. */
const OPTIONS = { recursive: true, force: true, maxRetries: isWin ? 10 : 3, retryDelay: 100 } as const

/** Removes it with everything below, read-only folders too; of a link only the link. */
export function removeTreeSync(target: string): void {
  try {
    rmSync(target, OPTIONS)
  } catch (error) {
    if (!unlockFolders(target, error)) throw error
    rmSync(target, OPTIONS)
  }
}

export async function removeTree(target: string): Promise<void> {
  try {
    await rm(target, OPTIONS)
  } catch (error) {
    if (!unlockFolders(target, error)) throw error
    await rm(target, OPTIONS)
  }
}

/** Tools such as package caches protect their folders against changes, and so against being removed. */
function unlockFolders(target: string, error: unknown): boolean {
  if (!isNodeError(error, 'EACCES') || !lstatSync(target).isDirectory()) return false
  chmodSync(target, 0o700)
  for (const entry of readdirSync(target, { withFileTypes: true })) {
    if (entry.isDirectory()) unlockFolders(path.join(target, entry.name), error)
  }
  return true
}

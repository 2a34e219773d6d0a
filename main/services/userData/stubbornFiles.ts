import { chmodSync, lstatSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { isNodeError } from '../core/fs'
import { isWin } from '../core/platform'

/**
 * Removing and renaming what resists. On Windows nobody can do either while another program looks into the files: the
 * browser that is just ending, or a virus scanner.
 */

const ATTEMPTS = isWin ? 20 : 1
const PAUSE_MS = 250
const REMOVAL = { recursive: true, force: true, maxRetries: isWin ? 10 : 3, retryDelay: 100 } as const

export async function renameStubborn(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (attempt === ATTEMPTS || isNodeError(error, 'ENOENT')) throw error
      await delay(PAUSE_MS)
    }
  }
}

export function renameStubbornSync(from: string, to: string): void {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return renameSync(from, to)
    } catch (error) {
      if (attempt === ATTEMPTS || isNodeError(error, 'ENOENT')) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
    }
  }
}

/** Removes it with everything below, read-only folders too; of a link only the link. */
export async function removeTree(target: string): Promise<void> {
  try {
    await rm(target, REMOVAL)
  } catch (error) {
    if (!unlockFolders(target, error)) throw error
    await rm(target, REMOVAL)
  }
}

export function removeTreeSync(target: string): void {
  try {
    rmSync(target, REMOVAL)
  } catch (error) {
    if (!unlockFolders(target, error)) throw error
    rmSync(target, REMOVAL)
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

import fs from 'node:fs/promises'

import type { FileEntry } from '@shared/data/file'
import type { DanglingState } from '@shared/ipc/file'

import { loggerService } from '../../core/logger'
import { isMissing } from '../pathGuards'

const logger = loggerService.withContext('FileManager')

const TTL_MS = 30_000

/**
 * Whether the files behind external entries are there. What was seen a moment ago isn't looked up again: lists ask
 * for hundreds, and a network drive answers slowly.
 */
export class DanglingCache {
  private readonly seen = new Map<string, { state: 'present' | 'missing'; at: number }>()

  async check(entry: FileEntry): Promise<DanglingState> {
    if (entry.origin === 'internal') return 'present'
    const known = this.seen.get(entry.id)
    if (known && Date.now() - known.at < TTL_MS) return known.state
    const state = await probe(entry.externalPath)
    if (state !== 'unknown') this.note(entry, state)
    return state
  }

  /** Somebody has just used the file, or tried to. */
  note({ id }: FileEntry, state: 'present' | 'missing'): void {
    this.seen.set(id, { state, at: Date.now() })
  }

  forget({ id }: FileEntry): void {
    this.seen.delete(id)
  }
}

async function probe(file: string): Promise<DanglingState> {
  try {
    await fs.stat(file)
    return 'present'
  } catch (err) {
    if (isMissing(err)) return 'missing'
    const { code } = err as NodeJS.ErrnoException
    logger.warn('statProbe failed; reporting unknown', { path: file, code, err })
    return 'unknown'
  }
}

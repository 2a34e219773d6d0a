import fs from 'node:fs/promises'

import type { FileEntry } from '@shared/data/file'
import type { DanglingState } from '@shared/ipc/file'

import { loggerService } from '../../core/logger'
import { fileEntryService } from '../../data/file/FileEntryService'
import { isMissing } from '../pathGuards'

const logger = loggerService.withContext('FileManager')

const TTL_MS = 30_000

type KnownState = Exclude<DanglingState, 'unknown'>

/**
 * Whether the files behind external entries are there. What was seen a moment ago isn't looked up again: lists ask
 * for hundreds, and a network drive answers slowly.
 */
export class DanglingCache {
  private readonly states = new Map<string, { state: KnownState; observedAt: number }>()
  private readonly idsByPath = new Map<string, Set<string>>()

  initFromDb(): void {
    for (const entry of fileEntryService.findMany({ origin: 'external' })) this.addEntry(entry)
  }

  async check(entry: FileEntry): Promise<DanglingState> {
    if (entry.origin === 'internal') return 'present'
    const known = this.states.get(entry.id)
    if (known && Date.now() - known.observedAt < TTL_MS) return known.state
    const state = await probe(entry.externalPath)
    if (state !== 'unknown') this.record(entry.id, state)
    return state
  }

  /** Somebody has seen the file, or that it is gone. */
  onFsEvent(externalPath: string, state: KnownState): void {
    for (const id of this.idsByPath.get(externalPath) ?? []) this.record(id, state)
  }

  addEntry(entry: FileEntry): void {
    if (entry.origin === 'internal') return
    const ids = this.idsByPath.get(entry.externalPath) ?? new Set()
    this.idsByPath.set(entry.externalPath, ids.add(entry.id))
  }

  removeEntry(entry: FileEntry): void {
    if (entry.origin === 'internal') return
    const ids = this.idsByPath.get(entry.externalPath)
    ids?.delete(entry.id)
    if (ids?.size === 0) this.idsByPath.delete(entry.externalPath)
    this.states.delete(entry.id)
  }

  private record(id: string, state: KnownState): void {
    this.states.set(id, { state, observedAt: Date.now() })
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

import fs from 'node:fs/promises'

import type { FileEntry } from '@shared/data/file'
import type { DanglingState } from '@shared/ipc/file'

import { Emitter } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { fileEntryService } from '../../data/file/FileEntryService'
import { isMissing } from '../pathGuards'

const logger = loggerService.withContext('FileManager')

const DEFAULT_TTL_MS = 30_000

type KnownState = Exclude<DanglingState, 'unknown'>

/**
 * Whether the files behind external entries are there. What was seen a moment ago isn't looked up again: lists ask
 * for hundreds, and a network drive answers slowly.
 */
export class DanglingCache {
  private readonly states = new Map<string, { state: KnownState; observedAt: number }>()
  private readonly idsByPath = new Map<string, Set<string>>()
  private readonly changed = new Emitter<{ id: string; state: KnownState }>()
  readonly onDanglingStateChanged = this.changed.event

  constructor(
    private readonly now = Date.now,
    private readonly probe = statProbe,
    private readonly ttlMs = DEFAULT_TTL_MS,
  ) {}

  initFromDb(): void {
    for (const entry of fileEntryService.findMany({ origin: 'external' })) this.addEntry(entry)
  }

  async check(entry: FileEntry): Promise<DanglingState> {
    if (entry.origin === 'internal') return 'present'
    const known = this.states.get(entry.id)
    if (known && this.now() - known.observedAt < this.ttlMs) return known.state
    const state = await this.probe(entry.externalPath)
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
    const previous = this.states.get(id)?.state
    this.states.set(id, { state, observedAt: this.now() })
    if (state !== previous) this.changed.fire({ id, state })
  }
}

async function statProbe(file: string): Promise<DanglingState> {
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

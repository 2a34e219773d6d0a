import { existsSync, readdirSync, readFileSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { KnownError } from '@shared/errors/failureKinds'

import { atomicWriteFileSync } from '../core/atomicFiles/atomicWrite'
import { describeCurrent } from '../core/installation/installation'
import { readRefused, type Trial, trialFile } from '../core/installation/trial'
import type { UpdateSource } from '../core/program'
import { scriptFile } from '../core/scripts'
import { spawnScript } from '../services/environment/spawn'
import type { PlaceOrder, PlaceReply } from './placeVersion'
import { compareVersions, feedName, readFeed, type Release, systemName } from './release'

/** Finds newer versions, puts them beside the one in use, and hands over to them. */
export class UpdateClient {
  private readonly versions: string
  private readonly system = systemName(process.platform, process.arch)

  constructor(
    private readonly source: UpdateSource,
    /** The installation's, with `versions` and `current`. */
    private readonly folder: string,
    private readonly version: string,
  ) {
    this.versions = path.join(folder, 'versions')
  }

  /** Nothing when this version is the newest that may run here. */
  async find(channel: string, headers: Record<string, string>): Promise<Release | undefined> {
    const url = this.addressOf(feedName(channel, this.system))
    const response = await fetch(url, { headers, signal: AbortSignal.timeout(30_000) })
    if (!response.ok) throw new Error(`HTTP ${response.status} for ${url}`)
    const release = readFeed(await response.text(), this.source.publicKey, { channel, system: this.system })
    const isWanted = compareVersions(release.version, this.version) > 0
    return isWanted && !readRefused(this.folder).includes(release.version) ? release : undefined
  }

  /** Progress from 0 to 1. A cancelled or failed one leaves nothing behind. */
  async place(release: Release, signal: AbortSignal, onProgress: (progress: number) => void): Promise<void> {
    if (existsSync(path.join(this.versions, release.version))) return
    await this.tidy()
    signal.throwIfAborted()
    const order: PlaceOrder = { folder: this.versions, url: this.addressOf(release.file), release }
    const options = { stdio: ['ignore', 'ignore', 'ignore', 'ipc'] as ['ignore', 'ignore', 'ignore', 'ipc'] }
    const child = spawnScript(scriptFile('updates/placeVersion'), [JSON.stringify(order)], options)
    const end = () => child.kill('SIGKILL')
    signal.addEventListener('abort', end)
    let failure = new KnownError('other', 'The download has ended too early')
    child.on('message', (reply: PlaceReply) => {
      if ('failure' in reply) failure = new KnownError(reply.kind, reply.failure)
      else onProgress(reply.progress)
    })
    try {
      const code = await new Promise((resolve, reject) => child.on('error', reject).on('exit', resolve))
      signal.throwIfAborted()
      if (code !== 0) throw failure
    } catch (error) {
      await this.tidy()
      throw error
    } finally {
      signal.removeEventListener('abort', end)
    }
  }

  /** The next start is that of the other version. If it fails, this one comes back. */
  use(version: string): void {
    const current = path.join(this.folder, 'current')
    const previous = existsSync(current) ? readFileSync(current, 'utf8') : null
    atomicWriteFileSync(trialFile(this.folder), JSON.stringify({ version, previous } satisfies Trial))
    atomicWriteFileSync(current, describeCurrent(version))
  }

  /** Keeps this version, the one before, and the newest if it waits to be used. */
  async tidy(): Promise<void> {
    if (!existsSync(this.versions)) return
    const all = readdirSync(this.versions)
    const refused = readRefused(this.folder)
    const whole = all.filter((name) => !name.startsWith('.')).toSorted(compareVersions)
    const before = whole.filter((name) => compareVersions(name, this.version) < 0).at(-1)
    const newest = whole.filter((name) => !refused.includes(name)).at(-1)
    const kept = new Set([this.version, before, newest])
    for (const name of all) {
      if (kept.has(name)) continue
      await fs.rm(path.join(this.versions, name), { recursive: true, force: true, maxRetries: 3 })
      await fs.rm(path.join(this.folder, 'cache', name), { recursive: true, force: true, maxRetries: 3 })
    }
  }

  private addressOf(file: string): string {
    return `${this.source.feed.replace(/\/$/, '')}/${file}`
  }
}

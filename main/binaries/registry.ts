import type { BinaryRegistryEntry } from '@shared/data/binary'
import type { BinaryToolDefinition } from '@shared/data/preference'
import { isRecord } from '@shared/utils/isRecord'

import { loggerService } from '../core/logger'
import type { Mise } from './Mise'

const logger = loggerService.withContext('BinaryManager')

const REGISTRY_CACHE_TTL_MS = 3_600_000
const MOST_RESULTS = 50
const LATEST_VERSIONS_CONCURRENCY = 4

/** What mise can install by a short name. */
export class ToolRegistry {
  private known: { entries: BinaryRegistryEntry[]; until: number } | undefined

  constructor(private readonly mise: Mise) {}

  async search(query: string): Promise<BinaryRegistryEntry[]> {
    const wanted = query.trim().toLowerCase()
    if (!wanted) return []
    const entries = await this.load()
    return entries.filter(({ name }) => name.toLowerCase().includes(wanted)).slice(0, MOST_RESULTS)
  }

  private async load(): Promise<BinaryRegistryEntry[]> {
    if (this.known && Date.now() < this.known.until) return this.known.entries
    const listing = await this.mise.readJson(['registry', '--json'])
    if (!Array.isArray(listing)) throw new Error('mise registry --json returned no list')
    const entries = listing.filter(isRecord).flatMap(({ short, backends }): BinaryRegistryEntry[] => {
      const tool: unknown = Array.isArray(backends) ? backends[0] : undefined
      return typeof short === 'string' && short && typeof tool === 'string' ? [{ name: short, tool }] : []
    })
    this.known = { entries, until: Date.now() + REGISTRY_CACHE_TTL_MS }
    return entries
  }
}

/** By tool; without those about which nothing can be found out. */
export async function queryLatestVersions(
  mise: Mise,
  definitions: readonly BinaryToolDefinition[],
): Promise<Record<string, string>> {
  const versions: Record<string, string> = {}
  const waiting = [...definitions]
  const work = async (): Promise<void> => {
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      const { name, tool } = next
      try {
        const latest = (await mise.run(['latest', tool])).split('\n')[0]!.trim()
        if (latest) versions[name] = latest
      } catch (error) {
        logger.warn('Failed to query latest version', { name, tool, error })
      }
    }
  }
  await Promise.all(Array.from({ length: LATEST_VERSIONS_CONCURRENCY }, work))
  return versions
}

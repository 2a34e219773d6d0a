import type { DataChangeEffect } from '@shared/data/api'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'

import { invalidateEntries } from './queryCache'

/**
 * Delay between a change event and the refresh. A window refreshes its lists itself after its own writes, a moment
 * after the event, and needn't do it twice.
 */
const GRACE_MS = 50

/** Refreshes the cached data of the window when other windows or the main process change it. */
export function followDataChanges(): () => void {
  let waiting: { effects: DataChangeEffect[]; since: number } | undefined

  const refresh = () => {
    const { effects, since } = waiting!
    waiting = undefined
    void invalidateEntries(
      (path, lastFetch) => lastFetch < since && effects.some((effect) => concerns(effect, path)),
    )
  }
  return dataApiService.onDataChanged('all', (effects) => {
    if (!waiting) setTimeout(refresh, GRACE_MS)
    waiting = { effects: [...(waiting?.effects ?? []), ...effects], since: performance.now() }
  })
}

const patterns = new Map<string, RegExp>()

/** Whether a change affects a path: "/topics/:topicId" affects "/topics/7" if 7 is among the ids, or there are none. */
function concerns({ endpoint, params = {}, entityIds }: DataChangeEffect, path: string): boolean {
  let pattern = patterns.get(endpoint)
  if (!pattern) {
    const source = endpoint.replaceAll(
      /(?<=\/):(\w+)(\*?)/g,
      (_, name: string, star: string) => `(?<${name}>${star ? '.+' : '[^/]+'})`,
    )
    patterns.set(endpoint, (pattern = new RegExp(`^${source}$`)))
  }
  const match = pattern.exec(path)
  if (!match || Object.entries(params).some(([name, value]) => match.groups![name] !== value)) return false
  const isOneEntity = /\/:[^/]+$/.test(endpoint)
  return !entityIds || !isOneEntity || entityIds.includes(match.at(-1)!)
}

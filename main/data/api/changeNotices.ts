import type { DataApiPath } from '@shared/data/api'

import { notifyDataApiDataChange } from './dataChange'

/** More than a window shows: it rather asks again for all than look for each. */
const MANY = 200

const waiting = new Map<DataApiPath, Set<string>>()

/**
 * For records that come and go by the thousand: the windows hear once of all that changes in one go. Transactions
 * are synchronous, so the notice follows the commit even when it is asked for inside one.
 */
export function announceTogether(endpoints: readonly DataApiPath[], entityIds: Iterable<string>): void {
  const ids = [...entityIds]
  if (ids.length === 0) return
  if (waiting.size === 0) queueMicrotask(send)
  for (const endpoint of endpoints) {
    const known = waiting.get(endpoint) ?? new Set()
    for (const id of ids) known.add(id)
    waiting.set(endpoint, known)
  }
}

function send(): void {
  const effects = [...waiting].map(([endpoint, ids]) =>
    ids.size > MANY ? { endpoint } : { endpoint, entityIds: [...ids] },
  )
  waiting.clear()
  notifyDataApiDataChange(effects)
}

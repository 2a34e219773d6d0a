import { unstable_serialize } from 'swr'

import { shareList, shareStructure } from '@renderer/services/shareStructure'

import { createApiFetcher, markStale, noteFetch, type QueryKey, readEntry, staleMarkOf } from './queryCache'

/** A page of a list with cursor pagination; without `nextCursor` it is the last one. */
export interface CursorPage {
  items: unknown[]
  nextCursor?: string
}

interface PageRules {
  revalidateAll: boolean
  revalidateFirstPage: boolean
}

/** Number of pages that the views of each list want, keyed by cache entry. */
const wantedPages = new Map<string, number>()
/** The stale mark of a list at the time when these pages were fetched. */
const marks = new WeakMap<readonly CursorPage[], number>()

/**
 * Fetches the wanted pages of a list, one after the other. Cached pages that can't have changed are reused: they follow
 * the same cursor, and the list hasn't been invalidated.
 */
export async function fetchPages(key: QueryKey, rules: PageRules): Promise<CursorPage[]> {
  const [path, query] = key
  const entryId = unstable_serialize(key)
  noteFetch(entryId)
  const known = (readEntry(entryId) ?? []) as CursorPage[]
  const mark = staleMarkOf(entryId)
  const isTrusted = !rules.revalidateAll && marks.get(known) === mark

  const pages: CursorPage[] = []
  let cursor: string | undefined
  do {
    const index = pages.length
    const isUnmoved = index ? known[index - 1]?.nextCursor === cursor : !rules.revalidateFirstPage
    const page =
      isTrusted && isUnmoved && known[index]
        ? known[index]
        : ((await createApiFetcher('GET')(path, { query: { ...query, cursor } })) as CursorPage)
    pages.push(page)
    cursor = page.nextCursor
  } while (cursor && pages.length < (wantedPages.get(entryId) ?? 1))

  const shared = sharePages(known, pages)
  marks.set(shared, mark)
  return shared
}

/** Keeps unchanged items the same objects, even if they have moved to another page. */
function sharePages(known: CursorPage[], pages: CursorPage[]): CursorPage[] {
  const items = known.flatMap((page) => page.items)
  return shareStructure(
    known,
    pages.map((page) => ({ ...page, items: shareList(items, page.items) })),
  )
}

/** Functions for the views of one list. `fetchAgain` fetches the list and resolves to its pages. */
export function createListActions(entryId: string, fetchAgain: () => Promise<CursorPage[] | undefined>) {
  /** The page that is being loaded: fast scrolling asks for it many times. */
  let growth: { target: number; fetching: Promise<unknown> } | undefined

  const refresh = () => {
    markStale(entryId)
    return fetchAgain()
  }
  return {
    refresh,
    async loadNext(): Promise<void> {
      const pages = (readEntry(entryId) ?? []) as CursorPage[]
      if (!pages.at(-1)?.nextCursor) return
      const target = pages.length + 1
      if (growth?.target !== target) {
        wantedPages.set(entryId, target)
        const started = { target, fetching: fetchAgain() }
        growth = started
        await started.fetching
        if (growth === started) growth = undefined
      } else {
        await growth.fetching
      }
    },
    reset(): Promise<CursorPage[] | undefined> {
      wantedPages.delete(entryId)
      return refresh()
    },
  }
}

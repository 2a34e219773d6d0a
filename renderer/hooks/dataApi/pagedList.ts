import { unstable_serialize } from 'swr'

import { shareList, shareStructure } from '@renderer/services/shareStructure'

import { createApiFetcher, markStale, noteFetch, type QueryKey, readEntry, staleMarkOf } from './queryCache'

/** What a list that pages by cursor answers; without `nextCursor` it ends there. */
export interface CursorPage {
  items: unknown[]
  nextCursor?: string
}

interface PageRules {
  revalidateAll: boolean
  revalidateFirstPage: boolean
}

/** How many pages the views of a list want, by entry. */
const wantedPages = new Map<string, number>()
/** The stale mark that held when these pages were read. */
const marks = new WeakMap<readonly CursorPage[], number>()

/**
 * All wanted pages of a list, one after the other. Those that can't have changed are taken over: they follow the
 * same cursor, and nobody has declared the list out of date.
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

/** An item keeps its identity also when it has moved to another page. */
function sharePages(known: CursorPage[], pages: CursorPage[]): CursorPage[] {
  const items = known.flatMap((page) => page.items)
  return shareStructure(
    known,
    pages.map((page) => ({ ...page, items: shareList(items, page.items) })),
  )
}

/** What the views of one list can ask for. `fetchAgain` has the list fetched, and answers its pages. */
export function createListActions(entryId: string, fetchAgain: () => Promise<CursorPage[] | undefined>) {
  /** The page on its way; readers who scroll fast ask for it many times. */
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

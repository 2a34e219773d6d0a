import type { SearchRecent } from '@shared/data/cache'

import i18n from '@renderer/i18n'

import { listPages } from '../tabs/pages'

/** The pages, and the places in them, whose name holds every word. */
export function findPagesByName(query: string): Extract<SearchRecent, { type: 'route' }>[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (!words.length) return []
  return listPages()
    .filter((page) => !page.isOnlyOpenedByOthers)
    .flatMap((page) => [page, ...(page.places ?? [])])
    .map(({ path, titleKey }) => ({ type: 'route' as const, url: path, title: i18n.t(titleKey) }))
    .filter(({ title }) => words.every((word) => title.toLowerCase().includes(word)))
    .map((entry) => ({ ...entry, lastAccessTime: 0 }))
}

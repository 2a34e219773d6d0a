import { foldText } from '@shared/utils/foldText'
import type { SearchRecent } from '@shared/data/cache'

import i18n from '@renderer/i18n'

import { listPages } from '../tabs/pages'

/** The pages, and the places in them, whose name holds every word. */
export function findPagesByName(query: string): Extract<SearchRecent, { type: 'route' }>[] {
  const words = foldText(query).split(/\s+/).filter(Boolean)
  if (!words.length) return []
  return listPages()
    .filter((page) => !page.isOnlyOpenedByOthers)
    .flatMap((page) => [
      { url: page.path, title: i18n.t(page.titleKey) },
      // Some are called like a page of their own.
      ...(page.places ?? []).map(({ path, titleKey }) => ({
        url: path,
        title: `${i18n.t(page.titleKey)} · ${i18n.t(titleKey)}`,
      })),
    ])
    .map((entry) => ({ type: 'route' as const, ...entry }))
    .filter(({ title }) => words.every((word) => foldText(title).includes(word)))
    .map((entry) => ({ ...entry, lastAccessTime: 0 }))
}

import type { SidebarAppId, SidebarFavorite } from '@shared/data/preference'

import { isSidebarAppId, REQUIRED_SIDEBAR_FAVORITES, SIDEBAR_FAVORITE_ORDER } from './sidebarApps'

/** As stored: a newer version may have written entries that this one doesn't know. They survive every change. */
type Stored<Item> = readonly Item[] | null | undefined

export const getSidebarFavoriteKey = ({ type, id }: SidebarFavorite): string => `${type}:${id}`

const isFavorite = (entry: SidebarFavorite | null): boolean =>
  typeof entry?.type === 'string' && typeof entry.id === 'string'
const isKnown = ({ type, id }: SidebarFavorite): boolean =>
  type === 'app' ? isSidebarAppId(id) : type === 'mini_app' && id !== ''

function once<Item>(items: Iterable<Item>, keyOf: (item: Item) => unknown): Item[] {
  const seen = new Set()
  return [...items].filter((item) => !seen.has(keyOf(item)) && seen.add(keyOf(item)))
}

/** All entries that are favourites of some version. */
const getForwardCompatibleSidebarFavoriteItems = (favorites: Stored<SidebarFavorite>): SidebarFavorite[] =>
  once((favorites ?? []).filter(isFavorite), getSidebarFavoriteKey)

/** The entries that this version understands. */
export const getSidebarFavoriteItems = (favorites: Stored<SidebarFavorite>): SidebarFavorite[] =>
  getForwardCompatibleSidebarFavoriteItems(favorites).filter(isKnown)

/** Changes the entries that this version understands; the others keep their places. */
function changeKnown(
  favorites: Stored<SidebarFavorite>,
  change: (items: SidebarFavorite[]) => SidebarFavorite[],
): SidebarFavorite[] {
  const all = getForwardCompatibleSidebarFavoriteItems(favorites)
  const result = change(all.filter(isKnown))
  for (const [place, entry] of all.entries()) if (!isKnown(entry)) result.splice(place, 0, entry)
  return result
}

export function reorderSidebarFavorites(
  favorites: Stored<SidebarFavorite>,
  ordered: readonly SidebarFavorite[],
): SidebarFavorite[] {
  return changeKnown(favorites, (items) => {
    const wanted = ordered.flatMap((entry) =>
      items.filter((item) => getSidebarFavoriteKey(item) === getSidebarFavoriteKey(entry)),
    )
    return once([...wanted, ...items], getSidebarFavoriteKey)
  })
}

export function setSidebarAppPinned(
  favorites: Stored<SidebarFavorite>,
  appId: SidebarAppId,
  isPinned: boolean,
): SidebarFavorite[] {
  const app: SidebarFavorite = { type: 'app', id: appId }
  return changeKnown(favorites, (items) => {
    if (isPinned) return once([...items, app], getSidebarFavoriteKey)
    return REQUIRED_SIDEBAR_FAVORITES.includes(appId) ? items : without(items, app)
  })
}

export function toggleSidebarMiniApp(favorites: Stored<SidebarFavorite>, id: string): SidebarFavorite[] {
  const app: SidebarFavorite = { type: 'mini_app', id }
  return changeKnown(favorites, (items) => {
    const others = without(items, app)
    return others.length < items.length ? others : [...items, app]
  })
}

const without = (items: SidebarFavorite[], gone: SidebarFavorite) =>
  items.filter((item) => getSidebarFavoriteKey(item) !== getSidebarFavoriteKey(gone))

// ---- the launchpad has all apps -------------------------------------------------------------------------

export const getOrderedLaunchpadApps = (stored: Stored<string>): SidebarAppId[] =>
  once([...(stored ?? []).filter(isSidebarAppId), ...SIDEBAR_FAVORITE_ORDER], (id) => id)

export const reorderLaunchpadApps = (stored: Stored<string>, ordered: readonly string[]): SidebarAppId[] =>
  once([...ordered.filter(isSidebarAppId), ...getOrderedLaunchpadApps(stored)], (id) => id)

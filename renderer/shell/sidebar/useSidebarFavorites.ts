import type { SidebarAppId, SidebarFavorite } from '@shared/data/preference'
import { useCallback, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import { usePreference } from '@renderer/hooks/usePreference'

import {
  getOrderedLaunchpadApps,
  getSidebarFavoriteItems,
  reorderLaunchpadApps,
  reorderSidebarFavorites,
  setSidebarAppPinned,
  toggleSidebarMiniApp,
} from './favorites'

const idsOf = (favorites: SidebarFavorite[], type: SidebarFavorite['type']) =>
  favorites.filter((item) => item.type === type).map(({ id }) => id)

/** What the user has put into the sidebar, and the ways to change it. */
export function useSidebarFavorites() {
  const [stored, change] = useStoredList('ui.sidebar.favorites')
  return useMemo(() => {
    const favorites = getSidebarFavoriteItems(stored)
    const miniAppFavoriteIds = idsOf(favorites, 'mini_app')
    const toggleMiniApp = (id: string) => change((list) => toggleSidebarMiniApp(list, id))
    return {
      favorites,
      appFavorites: favorites.filter(({ type }) => type === 'app'),
      miniAppFavoriteIds,
      setAppPinned: (id: SidebarAppId, isPinned: boolean) =>
        change((list) => setSidebarAppPinned(list, id, isPinned)),
      toggleMiniApp,
      removeMiniApp: (id: string) => {
        if (miniAppFavoriteIds.includes(id)) toggleMiniApp(id)
      },
      reorderFavorites: (ordered: readonly SidebarFavorite[]) =>
        change((list) => reorderSidebarFavorites(list, ordered)),
    }
  }, [stored, change])
}

/** The order of the built-in apps in the launchpad. */
export function useLaunchpadAppOrder() {
  const [stored, change] = useStoredList('ui.launchpad.app_order')
  return {
    orderedAppIds: useMemo(() => getOrderedLaunchpadApps(stored), [stored]),
    reorderApps: (ids: readonly string[]) => change((list) => reorderLaunchpadApps(list, ids)),
  }
}

function useStoredList<Key extends 'ui.sidebar.favorites' | 'ui.launchpad.app_order'>(key: Key) {
  const { t } = useTranslation()
  const [stored, store] = usePreference(key)
  const latest = useLatest(stored)
  const change = useCallback(
    (update: (list: typeof stored) => typeof stored) => {
      store(update(latest.current)).catch(() => void toast.error(t('common.error')))
    },
    [store, latest, t],
  )
  return [stored, change] as const
}

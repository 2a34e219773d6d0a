import type { SidebarAppId } from '@shared/data/preference'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import { cn, reorderVisibleSubset, walkByArrows } from '@renderer/components/kit'
import { ProfilePopup } from '@renderer/components/profile/ProfilePopup'
import { useQuery } from '@renderer/hooks/dataApi'
import { usePersistCache } from '@renderer/hooks/useCache'
import { useMediaQuery } from '@renderer/hooks/useMediaQuery'
import { usePreference } from '@renderer/hooks/usePreference'

import { useMiniAppPopup } from '../miniApps/useMiniAppPopup'
import { useGoToSettings } from '../navigation/useGoToSettings'
import { useTabs } from '../tabs/TabsProvider'
import { resolveEntry, type SidebarActiveState, type SidebarEntryContext } from './entries'
import { getSidebarFavoriteKey } from './favorites'
import { FullList, IconList } from './lists'
import {
  getSidebarApp,
  pageOfApp,
  REQUIRED_SIDEBAR_FAVORITES,
  SIDEBAR_FAVORITE_ORDER,
  tabBelongsToApp,
} from './sidebarApps'
import { SidebarFooter } from './SidebarFooter'
import { useOpenApp } from './useOpenApp'
import { useSidebarFavorites } from './useSidebarFavorites'
import { getSidebarDisplayWidth, SIDEBAR_WIDTH, useSidebarResize } from './useSidebarResize'

/** Zoomed in, the page needs the room more than the names of places do. */
const CROWDED = '(max-width: 760px)'

/** The places that the user goes to most, then the settings and the person. */
export function Sidebar() {
  const { t } = useTranslation()
  const [storedWidth, setWidth] = usePersistCache('ui.sidebar.width')
  const [preview, setPreview] = useState<number | null>(null)
  const { sidebarRef, startResizing } = useSidebarResize(storedWidth, setWidth, setPreview)
  const isCrowded = useMediaQuery(CROWDED)
  const goToSettings = useGoToSettings()
  const chosenWidth = preview ?? getSidebarDisplayWidth(storedWidth)
  const width = isCrowded ? Math.min(chosenWidth, SIDEBAR_WIDTH.icons) : chosenWidth
  const layout = width > SIDEBAR_WIDTH.icons ? 'full' : 'icon'
  useCommandHandler('app.sidebar.toggle', () =>
    setWidth((now) => (now === SIDEBAR_WIDTH.hidden ? SIDEBAR_WIDTH.icons : SIDEBAR_WIDTH.hidden)),
  )

  const { entries, reorder } = useEntries()
  const { areSettingsShown, ...active } = useActiveState()
  const user = useUser()
  const List = layout === 'full' ? FullList : IconList
  return (
    <nav
      ref={sidebarRef}
      data-ui="app.sidebar"
      aria-label={t('navbar.places')}
      className="relative flex shrink-0 flex-col pt-(--navbar-height) select-none"
      style={{ width }}
    >
      {width > 0 && (
        <>
          <div
            className={cn(
              'scroll-fade min-h-0 flex-1 overflow-y-auto py-1 [scrollbar-width:none]',
              layout === 'full' && 'px-2',
            )}
            onKeyDown={(event) => walkByArrows(event, 'button')}
          >
            <List entries={entries} active={active} onReorder={reorder} />
          </div>
          <div className={layout === 'full' ? 'p-2 pb-3' : 'pb-2'}>
            <SidebarFooter
              layout={layout}
              user={user}
              areSettingsShown={areSettingsShown}
              onSettingsClick={goToSettings}
            />
          </div>
        </>
      )}
      <div
        aria-hidden
        className="absolute inset-y-0 -right-1 z-10 w-2 cursor-col-resize"
        onPointerDown={startResizing}
      />
    </nav>
  )
}

function useEntries() {
  const { t } = useTranslation()
  const { favorites, setAppPinned, removeMiniApp, reorderFavorites } = useSidebarFavorites()
  const { openApp } = useOpenApp()
  const { openMiniApp } = useMiniAppPopup()
  // Without their page mini apps can't be opened.
  const { data: miniApps } = useQuery('/mini-apps', { enabled: pageOfApp('mini_app') !== undefined })

  const context = useMemo<SidebarEntryContext>(
    () => ({
      t,
      openApp,
      isRequiredApp: (id) => REQUIRED_SIDEBAR_FAVORITES.includes(id),
      removeApp: (id) => setAppPinned(id, false),
      installedMiniApps: new Map(miniApps?.map((app) => [app.appId, app])),
      openMiniApp,
      removeMiniApp,
    }),
    [t, openApp, openMiniApp, setAppPinned, removeMiniApp, miniApps],
  )
  const entries = useMemo(
    () => favorites.flatMap((item) => resolveEntry(item, context) ?? []),
    [favorites, context],
  )
  const reorder = ({ oldIndex, newIndex }: { oldIndex: number; newIndex: number }) => {
    const visibleItems = favorites.filter((item) =>
      entries.some(({ key }) => key === getSidebarFavoriteKey(item)),
    )
    const getId = getSidebarFavoriteKey
    reorderFavorites(
      reorderVisibleSubset({
        items: favorites,
        visibleItems,
        fromIndex: oldIndex,
        toIndex: newIndex,
        getId,
      }),
    )
  }
  return { entries, reorder }
}

function useActiveState(): SidebarActiveState & { areSettingsShown: boolean } {
  const { tabs, activeTabId } = useTabs()
  const url = tabs.find(({ id }) => id === activeTabId)?.url
  const activeItem = useMemo<SidebarAppId | undefined>(
    () => SIDEBAR_FAVORITE_ORDER.find((id) => url && tabBelongsToApp(getSidebarApp(id)!, url)),
    [url],
  )
  return { activeItem, activeTabId, areSettingsShown: url?.startsWith('/settings') ?? false }
}

function useUser() {
  const { t } = useTranslation()
  const [name] = usePreference('app.user.name')
  return { name: name || t('common.you'), onClick: () => void ProfilePopup.show() }
}

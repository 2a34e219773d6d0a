import type { SidebarAppId } from '@shared/data/preference'
import type { KeyboardEvent } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu } from '@renderer/command'
import { reorderVisibleSubset, Scrollbar } from '@renderer/components/kit'

import { PageFrame } from '../page/PageFrame'
import { getSidebarApp, pageOfApp, REQUIRED_SIDEBAR_FAVORITES } from '../sidebar/sidebarApps'
import { SidebarSortableList } from '../sidebar/SidebarSortableList'
import { useLaunchpadAppOrder, useSidebarFavorites } from '../sidebar/useSidebarFavorites'
import { findPage } from '../tabs/pages'
import { allTabs } from '../tabs/tabList'
import { useCurrentTabId, useTabActions } from '../tabs/TabsProvider'
import { useTabNavigate } from '../tabs/useRoute'

/** All places, for a tab that shows nothing yet. */
export function LaunchpadPage() {
  const { orderedAppIds, reorderApps } = useLaunchpadAppOrder()
  const apps = orderedAppIds.filter((id) => pageOfApp(id))
  const move = (fromIndex: number, toIndex: number) => {
    const getId = (id: string) => id
    reorderApps(reorderVisibleSubset({ items: orderedAppIds, visibleItems: apps, fromIndex, toIndex, getId }))
  }
  return (
    <PageFrame>
      <Scrollbar className="size-full">
        <div className="flex min-h-full items-center justify-center p-6">
          <SidebarSortableList
            items={apps}
            itemKey={(id) => id}
            layout="grid"
            className="max-w-160 justify-center gap-x-2 gap-y-6"
            onReorder={({ oldIndex, newIndex }) => move(oldIndex, newIndex)}
          >
            {(id, guardClick) => (
              <AppTile
                id={id}
                guardClick={guardClick}
                onMove={(step) => move(apps.indexOf(id), apps.indexOf(id) + step)}
              />
            )}
          </SidebarSortableList>
        </div>
      </Scrollbar>
    </PageFrame>
  )
}

interface AppTileProps {
  id: SidebarAppId
  guardClick: (key: string, handler: () => void) => () => void
  onMove: (step: number) => void
}

function AppTile({ id, guardClick, onMove }: AppTileProps) {
  const { t } = useTranslation()
  const openHere = useOpenHere()
  const { appFavorites, setAppPinned } = useSidebarFavorites()
  const { icon: Icon, titleKey } = pageOfApp(id)!
  const isPinned = appFavorites.some((app) => app.id === id)
  const pin = {
    type: 'item',
    id: 'launchpad.pin',
    label: t(isPinned ? 'launchpad.unpin_from_sidebar' : 'launchpad.pin_to_sidebar'),
    enabled: !isPinned || !REQUIRED_SIDEBAR_FAVORITES.includes(id),
    onSelect: () => setAppPinned(id, !isPinned),
  } as const
  const moveByKey = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!step || !event.altKey) return
    event.preventDefault()
    onMove(step)
  }
  return (
    <CommandContextMenu location="webcontents.context" extraItems={[pin]}>
      <button
        type="button"
        className="group flex w-30 flex-col items-center gap-2.5 rounded-xl text-sm select-none"
        onClick={guardClick(id, () => openHere(getSidebarApp(id)!.path))}
        onKeyDown={moveByKey}
      >
        <span className="flex size-14 items-center justify-center rounded-2xl border bg-raised text-icon shadow-xs transition-colors group-hover:bg-raised-hover group-hover:text-foreground">
          <Icon aria-hidden size={22} strokeWidth={1.6} />
        </span>
        <span className="max-w-full text-balance">{t(titleKey)}</span>
      </button>
    </CommandContextMenu>
  )
}

/** The new tab becomes the place, unless that has a tab and can't have two. */
function useOpenHere(): (path: string) => void {
  const tabs = useTabActions()
  const tabId = useCurrentTabId()
  const navigate = useTabNavigate()
  return (path) => {
    const page = findPage(path)
    const open = tabs && allTabs(tabs.getList()).find(({ url }) => findPage(url) === page)
    if (!open || page?.isRepeatable) return navigate(path)
    // Its address may name what is open there, such as a note.
    tabs.setActiveTab(open.id)
    if (tabId) tabs.closeTab(tabId)
  }
}

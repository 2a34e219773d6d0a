import type { SidebarAppId } from '@shared/data/preference'
import { useMemo } from 'react'

import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

import { allTabs } from '../tabs/tabList'
import { useTabActions } from '../tabs/TabsProvider'
import { getSidebarApp, tabBelongsToApp } from './sidebarApps'

/** Goes to an app: to the tab of it that was seen last, or to a new one. */
export function useOpenApp() {
  const tabs = useTabActions()
  return useMemo(
    () => ({
      openApp(id: SidebarAppId, inNewTab = false) {
        const app = getSidebarApp(id)
        if (!tabs || !app) return
        const open = allTabs(tabs.getList()).filter(
          ({ type, url }) => type === 'route' && tabBelongsToApp(app, url),
        )
        const [last] = open.toSorted((a, b) => (b.lastAccessTime ?? 0) - (a.lastAccessTime ?? 0))
        // Who goes where they are already wants to write there.
        if (last && !inNewTab && last.id === tabs.getList().activeTabId) {
          void EventEmitter.emit(EVENT_NAMES.ENTER_PAGE)
        } else if (last && !inNewTab) tabs.setActiveTab(last.id)
        else tabs.openTab(app.path, { forceNew: inNewTab })
      },
    }),
    [tabs],
  )
}

import { useEffect } from 'react'

import i18n from '@renderer/i18n'

import { getSidebarApp, tabBelongsToApp } from '../sidebar/sidebarApps'
import { useCurrentTabId, useTabActions } from '../tabs/TabsProvider'

interface TabSelfVisuals {
  /** A name; without one `titleKey` counts. */
  title?: string
  titleKey?: string
  emoji?: string
  /** The id of a mini app's logo, or the address of a picture. */
  icon?: string
  /** Names only tabs that show this app: a page may still be there when its tab has gone on. */
  appId?: string
  /** Leaves the tab as it is. */
  preserveVisuals?: boolean
}

/** Names the tab of the page by what it shows. */
export function useTabSelfVisuals({
  title: name,
  titleKey: key = '',
  emoji,
  icon: picture,
  appId,
  preserveVisuals = false,
}: TabSelfVisuals): void {
  const tabs = useTabActions()
  const tabId = useCurrentTabId()
  useEffect(() => {
    const tab = tabs?.findTab(tabId)
    const app = appId === undefined ? undefined : getSidebarApp(appId)
    if (!tab || preserveVisuals || (app && !tabBelongsToApp(app, tab.url))) return
    const icon = emoji ? `emoji:${emoji}` : picture
    const title = name || i18n.t(key)
    const titleKey = name ? undefined : key
    if (tab.title === title && tab.titleKey === titleKey && tab.icon === icon) return
    tabs!.updateTab(tab.id, { title, titleKey, icon })
  }, [tabs, tabId, name, key, emoji, picture, appId, preserveVisuals])
}

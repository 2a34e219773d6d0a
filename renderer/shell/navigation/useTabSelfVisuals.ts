import { useEffect } from 'react'

import i18n from '@renderer/i18n'

import { getSidebarApp, tabBelongsToApp } from '../sidebar/sidebarApps'
import { useCurrentTabId, useTabActions } from '../tabs/TabsProvider'

interface TabSelfVisuals {
  /** A name; without one `titleKey` counts. */
  title?: string
  titleKey?: string
  /** Stands behind the title while the page is in front: later nobody would take it away. */
  mark?: string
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
  mark = '',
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
    const unmarked = name || i18n.t(key)
    const title = unmarked + mark
    const titleKey = name ? undefined : key
    if (tab.title !== title || tab.titleKey !== titleKey || tab.icon !== icon) {
      tabs!.updateTab(tab.id, { title, titleKey, icon })
    }
    if (!mark) return
    return () => {
      if (tabs!.findTab(tab.id)?.title === title) tabs!.updateTab(tab.id, { title: unmarked })
    }
  }, [tabs, tabId, name, key, mark, emoji, picture, appId, preserveVisuals])
}

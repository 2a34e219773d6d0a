import { useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'

import i18n from '@renderer/i18n'

import { getSidebarApp, tabBelongsToApp } from '../sidebar/sidebarApps'
import { useCurrentTabId, useTabActions } from '../tabs/TabsProvider'

/** Stands behind the title of a tab. */
export const UNSAVED_MARK = ' •'

interface TabSelfVisuals {
  /** A name; without one `titleKey` counts. */
  title?: string
  titleKey?: string
  /** Marks the title while the page is in front: later nobody would take the mark away. */
  isUnsaved?: boolean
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
  isUnsaved = false,
  emoji,
  icon: picture,
  appId,
  preserveVisuals = false,
}: TabSelfVisuals): void {
  const tabs = useTabActions()
  const tabId = useCurrentTabId()
  const router = useRouter({ warn: false }) as ReturnType<typeof useRouter> | undefined
  useEffect(() => {
    if (!tabs || !tabId || preserveVisuals) return
    const app = appId === undefined ? undefined : getSidebarApp(appId)
    const icon = emoji ? `emoji:${emoji}` : picture
    const unmarked = name || i18n.t(key)
    const title = isUnsaved ? unmarked + UNSAVED_MARK : unmarked
    const titleKey = name ? undefined : key
    const nameTab = () => {
      const tab = tabs.findTab(tabId)
      if (!tab || (app && !tabBelongsToApp(app, tab.url))) return
      if (tab.title !== title || tab.titleKey !== titleKey || tab.icon !== icon) {
        tabs.updateTab(tabId, { title, titleKey, icon })
      }
    }
    nameTab()
    // On the way from one new conversation to another the tab may have got the name of the first.
    const stop = router?.subscribe('onResolved', nameTab)
    return () => {
      stop?.()
      if (isUnsaved && tabs.findTab(tabId)?.title === title) tabs.updateTab(tabId, { title: unmarked })
    }
  }, [tabs, tabId, router, name, key, isUnsaved, emoji, picture, appId, preserveVisuals])
}

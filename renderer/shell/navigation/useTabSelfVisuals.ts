import { useEffect } from 'react'

import { useCurrentTabId, useTabActions } from '../tabs/TabsProvider'

interface TabSelfVisuals {
  title: string
  emoji?: string
}

/** Names the tab of the page by what it shows. */
export function useTabSelfVisuals({ title, emoji }: TabSelfVisuals): void {
  const tabs = useTabActions()
  const tabId = useCurrentTabId()
  useEffect(() => {
    const tab = tabs?.findTab(tabId)
    const icon = emoji && `emoji:${emoji}`
    if (tab && (tab.title !== title || tab.icon !== icon)) tabs!.updateTab(tab.id, { title, icon })
  }, [tabs, tabId, title, emoji])
}

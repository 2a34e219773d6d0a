import { useCallback } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'

import { allTabs } from '../tabs/tabList'
import { useCurrentTabId, useTabActions } from '../tabs/TabsProvider'
import { useWindowFrame } from '../window/WindowFrame'

/** Closes the tab of a page that has done its work, and goes back to the tab that was seen before; or its window. */
export function useCloseCurrentTab(): () => void {
  const tabs = useTabActions()
  const tabId = useCurrentTabId()
  const { mode } = useWindowFrame()
  return useCallback(() => {
    if (mode === 'window') return void ipcApi.request('window.close')
    if (!tabs || !tabId) return
    const others = allTabs(tabs.getList()).filter(({ id }) => id !== tabId)
    const [last] = others.toSorted((a, b) => (b.lastAccessTime ?? 0) - (a.lastAccessTime ?? 0))
    tabs.closeTabs([tabId], last?.id)
  }, [mode, tabs, tabId])
}

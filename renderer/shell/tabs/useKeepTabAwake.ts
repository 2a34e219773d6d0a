import { useEffect } from 'react'

import { useCurrentTabId, useTabActions } from './TabsProvider'

/** Too many tabs put the oldest to sleep, and its page is gone. One that holds unsaved work says so while it does. */
export function useKeepTabAwake(hasUnsavedWork: boolean): void {
  const tabs = useTabActions()
  const id = useCurrentTabId()
  useEffect(() => {
    if (!tabs || !id || !hasUnsavedWork) return
    tabs.holdAwake(id, true)
    return () => {
      // A tab that is only hidden still has its work.
      if (tabs.getList().activeTabId === id || !tabs.findTab(id)) tabs.holdAwake(id, false)
    }
  }, [tabs, id, hasUnsavedWork])
}

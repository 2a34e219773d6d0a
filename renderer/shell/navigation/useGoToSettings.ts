import { allTabs } from '../tabs/tabList'
import { useTabActions } from '../tabs/TabsProvider'
import { openSettingsTab } from './openSettingsTab'
import { isSettingsPath } from './settingsPath'

/** To the page of the settings that was left, as whoever tries something out goes to and fro; from there to the first one. */
export function useGoToSettings(): () => void {
  const tabs = useTabActions()
  return () => {
    const list = tabs?.getList()
    const open = list && allTabs(list).find(({ url }) => isSettingsPath(url))
    if (open && open.id !== list.activeTabId) tabs?.setActiveTab(open.id)
    else openSettingsTab()
  }
}

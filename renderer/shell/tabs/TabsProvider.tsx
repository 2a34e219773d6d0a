import type { TabRecord } from '@shared/data/cache'
import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react'

import i18n from '@renderer/i18n'

import { getDefaultTitle } from './routes'
import { allTabs, HOME_TAB_ID, type TabList } from './tabList'
import { TabStore } from './TabStore'

const Store = createContext<TabStore | null>(null)
const CurrentTabId = createContext<string | undefined>(undefined)

/** Tells everything inside a tab which one it is in. */
export const CurrentTabProvider = CurrentTabId

interface TabsProviderProps {
  /** What a window shows that remembers nothing; absent: the home tab, null: no tab. */
  initialDefaultTab?: TabRecord | null
  /** Only the main window has pinned tabs, brings its tabs back and stores them. */
  includePinnedTabs?: boolean
  children: ReactNode
}

export function TabsProvider({ initialDefaultTab, includePinnedTabs = true, children }: TabsProviderProps) {
  const [store] = useState(
    () =>
      new TabStore({
        initialDefaultTab: initialDefaultTab === undefined ? homeTab() : initialDefaultTab,
        includePinnedTabs,
      }),
  )
  useEffect(() => {
    i18n.on('languageChanged', store.translateTitles)
    return () => i18n.off('languageChanged', store.translateTitles)
  }, [store])
  return <Store value={store}>{children}</Store>
}

const HOME_ROUTE_PATH = '/app/chat'
const homeTab = (): TabRecord => ({
  id: HOME_TAB_ID,
  type: 'route',
  url: HOME_ROUTE_PATH,
  ...getDefaultTitle(HOME_ROUTE_PATH),
})

/**
 * What can be done with the tabs of the window. It never changes, so that a page which uses it isn't drawn again
 * when tabs do; absent outside windows with tabs.
 */
export const useTabActions = (): TabStore | null => useContext(Store)

interface TabsContextValue extends TabList {
  /** The pinned ones first. */
  tabs: readonly TabRecord[]
  openTab: TabStore['openTab']
  closeTab: TabStore['closeTab']
  closeTabs: TabStore['closeTabs']
  updateTab: TabStore['updateTab']
  setActiveTab: TabStore['setActiveTab']
  /** Opens the tab in a window of its own; absent in such a window. */
  detachTab: TabStore['detachTab']
  setTabPinned: TabStore['setTabPinned']
  moveTab: TabStore['moveTab']
}

const noTabs: TabList = { pinnedTabs: [], normalTabs: [], activeTabId: '' }
const subscribeToNothing = () => () => {}

function useOptionalTabsContext(): TabsContextValue | undefined {
  const store = useTabActions()
  const list = useSyncExternalStore(store?.subscribe ?? subscribeToNothing, store?.getList ?? (() => noTabs))
  return useMemo(() => {
    if (!store) return undefined
    const { openTab, closeTab, closeTabs, updateTab, setActiveTab, detachTab, setTabPinned, moveTab } = store
    const actions = {
      openTab,
      closeTab,
      closeTabs,
      updateTab,
      setActiveTab,
      detachTab,
      setTabPinned,
      moveTab,
    }
    return { ...list, ...actions, tabs: allTabs(list) }
  }, [store, list])
}

/** The window's tabs and what can be done with them. */
export function useTabs(): TabsContextValue {
  const tabs = useOptionalTabsContext()
  if (!tabs) throw new Error('There are no tabs here')
  return tabs
}

/** The id of the tab that draws the caller; absent outside tabs. */
export const useCurrentTabId = (): string | undefined => useContext(CurrentTabId)

export function useCurrentTab(): TabRecord | undefined {
  const store = useTabActions()
  const id = useCurrentTabId()
  const read = () => store?.findTab(id)
  return useSyncExternalStore(store?.subscribe ?? subscribeToNothing, read)
}

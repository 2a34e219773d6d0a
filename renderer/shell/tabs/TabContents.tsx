import { useCallback } from 'react'

import { ResourceViewSourceProvider } from '../sources/ResourceViewSourceProvider'
import { getDefaultRouteTitle, isPageTitledRoute } from './routes'
import { TabRouter } from './TabRouter'
import { useTabs } from './TabsProvider'

/** The pages of all tabs that are awake, one over the other; the active one is seen. */
export function TabContents() {
  const { tabs, activeTabId, updateTab } = useTabs()
  const followUrl = useCallback(
    (id: string, url: string) => {
      const visuals = { title: getDefaultRouteTitle(url), icon: undefined, metadata: undefined }
      updateTab(id, isPageTitledRoute(url) ? { url } : { url, ...visuals })
    },
    [updateTab],
  )
  const awake = tabs.filter(({ type, isDormant }) => type === 'route' && !isDormant)
  return (
    <ResourceViewSourceProvider>
      <div className="relative min-h-0 min-w-0 flex-1">
        {awake.map((tab) => (
          <TabRouter key={tab.id} tab={tab} isActive={tab.id === activeTabId} onUrlChange={followUrl} />
        ))}
      </div>
    </ResourceViewSourceProvider>
  )
}

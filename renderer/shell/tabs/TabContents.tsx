import { useCallback } from 'react'

import { WebviewContainer } from '@renderer/components/mini-app'
import { cn } from '@renderer/components/kit'

import { MiniAppTabsPool } from '../miniApps/MiniAppTabsPool'
import { ResourceViewSourceProvider } from '../sources/ResourceViewSourceProvider'
import { movedTo } from './tabList'
import { TabRouter } from './TabRouter'
import { useTabs } from './TabsProvider'

/** The pages of all tabs that are awake, one over the other; the active one is seen. */
export function TabContents() {
  const { tabs, activeTabId, updateTab } = useTabs()
  const followUrl = useCallback((id: string, url: string) => updateTab(id, movedTo(url)), [updateTab])
  const awake = tabs.filter(({ isDormant }) => !isDormant)
  return (
    <ResourceViewSourceProvider>
      <div className="relative min-h-0 min-w-0 flex-1">
        <MiniAppTabsPool />
        {awake.map((tab) =>
          tab.type === 'route' ? (
            <TabRouter key={tab.id} tab={tab} isActive={tab.id === activeTabId} onUrlChange={followUrl} />
          ) : (
            <div key={tab.id} className={cn('absolute inset-0', tab.id !== activeTabId && 'hidden')}>
              <WebviewContainer appid={tab.id} url={tab.url} title={tab.title} />
            </div>
          ),
        )}
      </div>
    </ResourceViewSourceProvider>
  )
}

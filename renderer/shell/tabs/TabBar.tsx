import { PlusIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button, cn } from '@renderer/components/kit'

import { findPage } from './pages'
import { LAUNCHPAD_ROUTE_PATH } from './tabList'
import { useTabs } from './TabsProvider'

/** The tabs of the window. */
export function TabBar() {
  const { t } = useTranslation()
  const { tabs, activeTabId, setActiveTab, closeTab, openTab } = useTabs()
  return (
    <div className="flex h-(--navbar-height) shrink-0 items-center gap-1 pl-2">
      {tabs.map((tab) => {
        const Icon = findPage(tab.url)?.icon
        return (
          <div
            key={tab.id}
            className={cn(
              'flex h-8 w-40 items-center rounded-full text-sm',
              tab.id === activeTabId ? 'bg-background shadow-xs' : 'text-muted-foreground',
            )}
          >
            <button
              type="button"
              className="flex min-w-0 flex-1 items-center gap-2 pl-3"
              aria-pressed={tab.id === activeTabId}
              onClick={() => setActiveTab(tab.id)}
            >
              {Icon && <Icon aria-hidden size={16} strokeWidth={1.6} className="shrink-0" />}
              <span className="truncate">{tab.title}</span>
            </button>
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label={t('tab.close')}
              onClick={() => closeTab(tab.id)}
            >
              <XIcon aria-hidden />
            </Button>
          </div>
        )
      })}
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={t('title.launchpad')}
        onClick={() => openTab(LAUNCHPAD_ROUTE_PATH, { forceNew: true })}
      >
        <PlusIcon aria-hidden />
      </Button>
    </div>
  )
}

import { SettingsIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { CommandTooltip, useCommandRuntime } from '@renderer/command'
import { Button, Tooltip } from '@renderer/components/kit'

import { findPage, listPages } from '../tabs/pages'
import { LAUNCHPAD_ROUTE_PATH } from '../tabs/tabList'
import { useTabs } from '../tabs/TabsProvider'

/** The places that the user goes to most. */
export function Sidebar() {
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const { openTab, tabs, activeTabId } = useTabs()
  const active = findPage(tabs.find(({ id }) => id === activeTabId)?.url ?? '/')
  const places = listPages().filter(({ path }) => path !== LAUNCHPAD_ROUTE_PATH && path !== '/settings')
  return (
    <nav
      aria-label={t('title.launchpad')}
      className="flex w-[50px] shrink-0 flex-col items-center pt-(--navbar-height) pb-3"
    >
      {places.map((page) => (
        <Tooltip key={page.path} content={t(page.titleKey)} placement="right">
          <Button
            variant="ghost"
            size="icon"
            aria-label={t(page.titleKey)}
            aria-current={page === active ? 'page' : undefined}
            onClick={() => openTab(page.path)}
          >
            <page.icon aria-hidden size={18} strokeWidth={1.6} />
          </Button>
        </Tooltip>
      ))}
      <span className="flex-1" />
      <CommandTooltip command="app.settings.open" label={t('settings.title')} placement="right">
        <Button
          variant="ghost"
          size="icon"
          aria-label={t('settings.title')}
          onClick={() => commands.execute('app.settings.open')}
        >
          <SettingsIcon aria-hidden size={18} strokeWidth={1.6} />
        </Button>
      </CommandTooltip>
    </nav>
  )
}

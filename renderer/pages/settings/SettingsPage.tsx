import { Suspense } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, Scrollbar } from '@renderer/components/kit'
import { PageFrame } from '@renderer/shell/page/PageFrame'
import { useRoutePath, useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { settingsPages } from './settingsPages'

/** The menu of all settings pages and the one that is open. */
export function SettingsPage() {
  const { t } = useTranslation()
  const path = useRoutePath()
  const navigate = useTabNavigate()
  const open = settingsPages.find((row) => path === row.path || path.startsWith(`${row.path}/`))
  const { page: Page } = open ?? settingsPages[0]!

  const menu = (
    <nav aria-label={t('settings.title')} className="flex w-(--settings-width) shrink-0 flex-col">
      <h1 className="flex h-(--navbar-height) shrink-0 items-center px-4 text-sm font-semibold">
        {t('settings.title')}
      </h1>
      <Scrollbar className="min-h-0 flex-1 px-2">
        {settingsPages.map((row) => (
          <button
            key={row.path}
            type="button"
            aria-current={row === open ? 'page' : undefined}
            className={cn(
              'flex h-8 w-full items-center gap-2.5 rounded-md px-2 text-left text-sm',
              row === open ? 'bg-sidebar-accent font-medium' : 'hover:bg-sidebar-accent/60',
            )}
            onClick={() => navigate(row.path)}
          >
            <row.icon aria-hidden size={16} className="shrink-0 text-icon" />
            <span className="min-w-0 truncate">{t(row.titleKey)}</span>
          </button>
        ))}
      </Scrollbar>
    </nav>
  )
  return (
    <PageFrame list={menu}>
      <Suspense>
        <Page />
      </Suspense>
    </PageFrame>
  )
}

import { Suspense } from 'react'
import { useTranslation } from 'react-i18next'

import { PageHeader } from '@renderer/components/kit'
import { SettingsMenu } from '@renderer/components/settings'
import { PageFrame } from '@renderer/shell/page/PageFrame'
import { useAskingNavigate, useRoutePath } from '@renderer/shell/tabs/useRoute'

import { settingsGroups, settingsPages } from './settingsPages'

/** The menu of all settings pages and the one that is open. */
export function SettingsPage() {
  const { t } = useTranslation()
  const path = useRoutePath()
  const navigate = useAskingNavigate()
  const open =
    settingsPages.find((row) => path === row.path || path.startsWith(`${row.path}/`)) ?? settingsPages[0]!

  const groups = settingsGroups.map((group) => ({
    title: t(`settings.menu.group.${group}`),
    items: settingsPages
      .filter((row) => row.group === group)
      .map((row) => ({ path: row.path, label: t(row.titleKey), icon: <row.icon aria-hidden /> })),
  }))
  const menu = (
    <SettingsMenu
      label={t('settings.title')}
      header={<PageHeader title={t('settings.title')} className="h-(--navbar-height) px-4.5" />}
      groups={groups.filter(({ items }) => items.length > 0)}
      path={open.path}
      onNavigate={navigate}
      shrinks={open.hasList ? 'besideList' : 'late'}
      className="border-r-0"
    />
  )
  return (
    <div className="@container/settings size-full">
      <PageFrame list={menu}>
        <Suspense>
          <open.page />
        </Suspense>
      </PageFrame>
    </div>
  )
}

import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'

import { SettingsContentColumn } from '@renderer/components/settings'

/** Its grids follow the width of the page, which the menu and the window both change. */
export function UsageResponsiveShell({ children }: { children: ReactNode }) {
  const { t } = useTranslation()
  return (
    <SettingsContentColumn isWide title={t('settings.usage.title')} innerClassName="@container/usage">
      {children}
    </SettingsContentColumn>
  )
}

export function UsageControlRow({ label, children }: { label: ReactNode; children: ReactNode }) {
  const id = useId()
  return (
    <div
      data-ui="settings.usage-control-row"
      role="group"
      aria-labelledby={id}
      className="flex max-w-full min-w-0 flex-col gap-1.5"
    >
      <span id={id} className="text-xs text-muted-foreground">
        {label}
      </span>
      <div className="overflow-x-auto">{children}</div>
    </div>
  )
}

interface UsageSectionProps {
  title: ReactNode
  actions?: ReactNode
  children: ReactNode
}

export function UsageSection({ title, actions, children }: UsageSectionProps) {
  return (
    <section className="flex min-w-0 flex-col gap-3 rounded-xl border bg-card p-4 @min-[640px]/usage:px-5">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <h2 className="text-sm font-medium">{title}</h2>
        {actions}
      </div>
      {children}
    </section>
  )
}

import type { ComponentProps, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, HelpTooltip, PageSidePanel, type PageSidePanelProps } from '@renderer/components/kit'

interface ProviderSettingsDrawerProps extends Omit<PageSidePanelProps, 'header' | 'showCloseButton'> {
  description?: ReactNode
  titleActions?: ReactNode
  showHeaderCloseButton?: boolean
}

/** The drawer in which the provider settings show what most people need only once. */
export function ProviderSettingsDrawer({
  title,
  titleActions,
  description,
  showHeaderCloseButton = true,
  ...rest
}: ProviderSettingsDrawerProps) {
  const { t } = useTranslation()
  const header = (description || titleActions) && (
    <div data-ui="settings.provider-settings-drawer" className="flex items-center justify-between gap-2">
      <div className="min-w-0">
        <div className="truncate text-sm font-semibold">{title}</div>
        {description && <div className="text-xs text-pretty text-muted-foreground">{description}</div>}
      </div>
      {titleActions && <div className="flex shrink-0 items-center gap-1">{titleActions}</div>}
    </div>
  )
  return (
    <PageSidePanel
      {...rest}
      title={title}
      header={header || undefined}
      closeLabel={t('common.close')}
      showCloseButton={showHeaderCloseButton}
    />
  )
}

export function ProviderHelpLink({ className, ...rest }: ComponentProps<'a'>) {
  return (
    <a
      data-ui="settings.provider-help-link"
      target="_blank"
      rel="noreferrer"
      className={cn('text-xs text-link underline-offset-2 hover:underline', className)}
      {...rest}
    />
  )
}

/** The name of an option, with what it means behind a small mark. */
export function OptionTitle({ id, label, help }: { id: string; label: string; help: string }) {
  return (
    <span data-ui="settings.option-title" className="flex min-w-0 items-center gap-1.5">
      <label htmlFor={id} className="min-w-0 text-sm text-pretty">
        {label}
      </label>
      <HelpTooltip content={help} iconProps={{ 'aria-label': help }} />
    </span>
  )
}

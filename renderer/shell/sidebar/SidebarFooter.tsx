import { ChevronRightIcon, SettingsIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { CommandTooltip } from '@renderer/command'
import { Button, cn, MenuItem } from '@renderer/components/kit'
import { UserAvatar } from '@renderer/components/profile/UserAvatar'

import { SidebarTooltip } from './lists'

interface SidebarFooterProps {
  layout: 'icon' | 'full'
  user: { name: string; onClick: () => void }
  areSettingsShown: boolean
  onSettingsClick: () => void
}

/** The settings and the person. */
export function SidebarFooter({ layout, user, areSettingsShown, onSettingsClick }: SidebarFooterProps) {
  const { t } = useTranslation()
  const settings = t('settings.title')
  if (layout === 'full') {
    return (
      <div data-ui="ui.full-footer" className="flex flex-col gap-0.5">
        <MenuItem
          icon={<SettingsIcon aria-hidden size={16} strokeWidth={1.6} />}
          label={settings}
          active={areSettingsShown}
          aria-current={areSettingsShown ? 'page' : undefined}
          className="data-[active=true]:bg-(--sidebar-active-bg)"
          onClick={onSettingsClick}
        />
        <MenuItem
          icon={<UserAvatar name={user.name} className="-ml-1" />}
          label={user.name}
          suffix={<ChevronRightIcon aria-hidden size={14} />}
          onClick={user.onClick}
        />
      </div>
    )
  }
  return (
    <div data-ui="ui.icon-footer" className="flex flex-col items-center gap-1">
      <CommandTooltip command="app.settings.open" label={settings} placement="right" delay={800}>
        <Button
          variant="ghost"
          size="icon"
          aria-label={settings}
          aria-current={areSettingsShown ? 'page' : undefined}
          className={cn(
            'rounded-full text-muted-foreground',
            areSettingsShown &&
              'bg-(--sidebar-active-bg) text-foreground shadow-xs hover:bg-(--sidebar-active-bg)',
          )}
          onClick={onSettingsClick}
        >
          <SettingsIcon aria-hidden size={18} strokeWidth={1.6} />
        </Button>
      </CommandTooltip>
      <SidebarTooltip label={user.name}>
        <Button
          variant="ghost"
          size="icon"
          aria-label={user.name}
          className="rounded-full"
          onClick={user.onClick}
        >
          <UserAvatar name={user.name} />
        </Button>
      </SidebarTooltip>
    </div>
  )
}

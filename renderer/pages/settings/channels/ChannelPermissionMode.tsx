import { useTranslation } from 'react-i18next'

import { PERMISSION_MODES } from '@renderer/components/composer/tools/agentTools'
import { cn, Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'

import type { ChannelFormProps } from './ChannelForm'

const INHERIT = 'inherit'

/** How much the agent may do for those who write to the channel. */
export function ChannelPermissionMode({ channel: { permissionMode }, onChange }: ChannelFormProps) {
  const { t } = useTranslation()
  const current = PERMISSION_MODES.find(({ mode }) => mode === permissionMode)
  return (
    <SettingRow
      data-ui="settings.channel-permission-mode"
      label={t('agent.channels.security.permissionMode')}
    >
      {(field) => (
        <Select
          value={current?.mode ?? INHERIT}
          onValueChange={(mode) => void onChange({ permissionMode: mode === INHERIT ? null : mode })}
        >
          <SelectTrigger
            {...field}
            size="sm"
            className={cn('w-64 max-w-full', current && 'isDangerous' in current && 'text-destructive')}
          >
            <SelectValue />
          </SelectTrigger>
          <SelectContent align="end">
            <SelectItem value={INHERIT}>{t('agent.channels.security.inheritFromAgent')}</SelectItem>
            {PERMISSION_MODES.map(({ mode, icon: Icon }) => (
              <SelectItem key={mode} value={mode}>
                <span className="flex items-center gap-2">
                  <Icon aria-hidden size={14} />
                  {t(`agent.settings.permissionMode.${mode}.title`)}
                </span>
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
    </SettingRow>
  )
}

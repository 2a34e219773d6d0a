import { useTranslation } from 'react-i18next'

import { usePermissionModeOptions } from '@renderer/components/composer/tools/agentTools'

import { SettingChoice } from '@renderer/components/settings'

import type { ChannelFormProps } from './ChannelForm'

const INHERIT = 'inherit'

/** How much the agent may do for those who write to the channel. */
export function ChannelPermissionMode({ channel: { permissionMode }, onChange }: ChannelFormProps) {
  const { t } = useTranslation()
  const modes = usePermissionModeOptions()
  return (
    <SettingChoice
      data-ui="settings.channel-permission-mode"
      label={t('agent.channels.security.permissionMode')}
      fieldClassName="w-64 max-w-full"
      value={modes.some(({ value }) => value === permissionMode) ? permissionMode : INHERIT}
      options={[{ value: INHERIT, label: t('agent.channels.security.inheritFromAgent') }, ...modes]}
      onChange={(mode) => onChange({ permissionMode: mode === INHERIT ? null : mode })}
    />
  )
}

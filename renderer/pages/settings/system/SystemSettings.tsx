import { useTranslation } from 'react-i18next'

import { isLinux } from '@renderer/components/kit'
import {
  SettingGroup,
  SettingsContentColumn,
  SettingSelect,
  SettingSwitch,
  SettingToggle,
  useRestartingSetting,
  useSetting,
} from '@renderer/components/settings'
import { appLanguageOptions } from '@renderer/i18n'

import { LaunchAtLogin } from './LaunchAtLogin'
import { ProxySettings } from './ProxySettings'
import { SpellCheckLanguages } from './SpellCheckLanguages'

export function SystemSettings() {
  const { t } = useTranslation()
  return (
    <SettingsContentColumn title={t('settings.menu.system')}>
      <SettingGroup title={t('settings.system.language')}>
        <Language />
        <SettingSwitch
          preference="app.spell_check.enabled"
          label={t('settings.system.spell_check')}
          help={t('settings.system.next_start')}
        />
        <SpellCheckLanguages />
      </SettingGroup>
      <SettingGroup title={t('settings.system.start')}>
        <LaunchAtLogin />
        {isLinux && <TraySettings />}
      </SettingGroup>
      <ProxySettings />
      <SettingGroup title={t('settings.system.performance')}>
        <SettingSwitch
          preference="app.power.prevent_sleep_when_busy"
          label={t('settings.system.prevent_sleep')}
          help={t('settings.system.prevent_sleep_help')}
        />
        <HardwareAcceleration />
      </SettingGroup>
      <SettingGroup>
        <SettingSwitch
          preference="app.developer_mode.enabled"
          label={t('settings.system.developer_mode')}
          help={t('settings.system.developer_mode_help')}
        />
      </SettingGroup>
    </SettingsContentColumn>
  )
}

/** Other systems don't show our icon yet. */
function TraySettings() {
  const { t } = useTranslation()
  const [hasTray] = useSetting('app.tray.enabled')
  return (
    <>
      <SettingSwitch
        preference="app.tray.enabled"
        label={t('settings.system.tray')}
        help={t('settings.system.tray_help')}
      />
      <SettingSwitch
        preference="app.tray.on_close"
        label={t('settings.system.tray_on_close')}
        help={t('settings.system.tray_on_close_help')}
        disabled={!hasTray}
      />
      <SettingSwitch
        preference="app.tray.on_launch"
        label={t('settings.system.tray_on_launch')}
        disabled={!hasTray}
      />
    </>
  )
}

function Language() {
  const { t, i18n } = useTranslation()
  const hasTexts = i18n.resolvedLanguage === i18n.language
  return (
    <SettingSelect
      preference="app.language"
      label={t('settings.language')}
      help={!hasTexts && t('settings.system.untranslated')}
      options={[
        { value: null, label: t('settings.theme.system') },
        ...appLanguageOptions.map(({ value, label, flag }) => ({ value, label: `${flag} ${label}` })),
      ]}
    />
  )
}

function HardwareAcceleration() {
  const { t } = useTranslation()
  const [isOff, change] = useRestartingSetting('BootConfig.app.disable_hardware_acceleration', (off) => ({
    title: t('settings.hardware_acceleration.confirm.title'),
    content: off
      ? t('settings.hardware_acceleration.confirm.content_disable')
      : t('settings.hardware_acceleration.confirm.content_enable'),
  }))
  return (
    <SettingToggle
      label={t('settings.hardware_acceleration.title')}
      help={t('settings.system.restarts')}
      isOn={isOff}
      onChange={change}
    />
  )
}

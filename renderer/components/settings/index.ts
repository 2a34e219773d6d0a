export {
  SettingGroup,
  SettingHelpLink,
  SettingHelpText,
  SettingHelpTextRow,
  SettingRow,
  SettingRowTitle,
  SettingsContentBody,
  SettingsContentColumn,
  SettingSubtitle,
  SettingTitle,
} from './SettingLayout'
export { SettingsMenu, type SettingsMenuGroup } from './SettingsMenu'
export { SettingSwitch } from './SettingSwitch'
export { useRestartingSetting } from './useRestartingSetting'
export { useSetting } from './useSetting'

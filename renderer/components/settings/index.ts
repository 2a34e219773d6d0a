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
export { SettingSelect } from './SettingSelect'
export { SettingSwitch } from './SettingSwitch'
export { SettingText } from './SettingText'
export { useRestartingSetting } from './useRestartingSetting'
export { useSetting } from './useSetting'

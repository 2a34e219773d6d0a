export {
  SettingGroup,
  SettingHelpLink,
  SettingHelpText,
  SettingHelpTextRow,
  SettingRow,
  SettingRowTitle,
  SettingsContentColumn,
  SettingTitle,
} from './SettingLayout'
export { SettingAddress } from './SettingAddress'
export { SettingsMenu } from './SettingsMenu'
export { SettingNumber } from './SettingNumber'
export { SettingChoice, SettingSelect } from './SettingSelect'
export { SettingSwitch, SettingToggle } from './SettingSwitch'
export { SettingInput, SettingText } from './SettingText'
export { SettingTextArea, useLongText } from './SettingTextArea'
export { useRestartingSetting } from './useRestartingSetting'
export { useSetting } from './useSetting'

export * from './ActionMenus'
export * from './actions'
export * from './iconTypeActions'
export { type MenuPresetOptions, useMenuPreset } from './useMenuPreset'

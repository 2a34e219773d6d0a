export * from './ActionMenus'
export * from './actions'
export * from './iconTypeActions'
export { RenamePopup } from './RenamePopup'

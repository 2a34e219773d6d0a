export { desktop } from './desktop'
export { dialogs } from './dialogs'
export { displays, refreshDisplays } from './displays'
export { nativeTheme } from './nativeTheme'

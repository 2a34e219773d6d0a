export { releaseSingleInstanceLock, requestSingleInstanceLock } from './lock'
export { relaunch } from './relaunch'
export { getLocale, getPath, setPath } from './system'

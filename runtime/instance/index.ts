export { releaseSingleInstanceLock, requestSingleInstanceLock, type SecondStart } from './lock'
export { relaunch } from './relaunch'
export { getLocale, getPath, setPath } from './system'

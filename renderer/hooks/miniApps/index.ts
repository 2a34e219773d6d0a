export * from './miniApps'
export { useMiniApps } from './useMiniApps'
export * from './webviews'

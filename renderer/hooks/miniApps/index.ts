export * from './miniApps'
export { useMiniApps } from './useMiniApps'

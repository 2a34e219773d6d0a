export * from './ScrollOwnership'
export { useDelayedScrollActivation } from './useDelayedScrollActivation'
export * from './wheel'

export * from './rendererCache'
export * from './sharedCache'
export * from './sync'

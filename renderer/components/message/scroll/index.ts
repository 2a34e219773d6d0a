export * from './ScrollOwnership'
export * from './wheel'

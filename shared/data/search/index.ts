export * from './contentSearch'
export * from './entitySearch'
export * from './terms'

export * from './sessionGroups'
export * from './workdirs'

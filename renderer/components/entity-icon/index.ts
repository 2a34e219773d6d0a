export * from './channelIcons'
export * from './entityIcons'

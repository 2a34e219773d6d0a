export { finalizeLiveMessages } from './finalizeLiveMessages'
export { ShortMessages } from './ShortMessages'
export { useShortConversation } from './useShortConversation'

export { finalizeLiveMessages } from './finalizeLiveMessages'
export type { ShortQuestion } from './ShortConversation'
export { ShortMessages } from './ShortMessages'
export { useShortConversation } from './useShortConversation'

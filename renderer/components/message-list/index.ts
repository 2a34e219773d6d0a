export * from './context'
export * from './groups'
export { MessageContentProvider } from './MessageContentProvider'
export {
  defaultMessageRenderConfig,
  type MessageRenderConfig,
  useMessageListRenderConfig,
} from './preferences'
export { toLetters } from './toLetters'
export type * from './types'
export * from './uiState'
export { useIsAnswerable } from './useIsAnswerable'
export { useMessageListCapabilities } from './capabilities/useMessageListCapabilities'
export { useMessagePlatformActions } from './capabilities/useMessagePlatformActions'

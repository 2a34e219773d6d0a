/** The content of messages, from their parts to what a reader sees. */
export { projectCompletedMessageParts } from './layout/projection'
export { MessageContent } from './parts/MessageContent'
export type { ShownMessage } from './parts/types'

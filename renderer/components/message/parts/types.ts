import type { MessagePart } from '@shared/data/message'

import type { MessageListItem } from '@renderer/services/messages/messageListItem'

/** The message whose parts are shown. */
export interface ShownMessage extends MessageListItem {
  /** The models that a question was put to. */
  mentions?: readonly { id: string; provider: string; name: string }[]
}

/** How a layout wants the parts in it shown. */
export interface PartRenderOptions {
  /** Default: a part comes in gently while it is being written. */
  enableAnimation?: boolean
  /** The run is over: no tool is at work any more, whatever its part says. */
  settleActiveTools?: boolean
  /** The same for thoughts. */
  settleStreamingReasoning?: boolean
  /** Thoughts fold into a line; default: they stand there in full. */
  reasoningDisplay?: 'disclosure'
}

export interface PartViewProps<Part extends MessagePart = MessagePart> {
  part: Part
  partId: string
  message: ShownMessage
  /** The text is still growing. */
  isStreaming: boolean
  options: PartRenderOptions
}

import type { MessagePart } from '@shared/data/message'
import { useId } from 'react'

import { MessageContent, type ShownMessage } from '@renderer/components/message'
import {
  defaultMessageRenderConfig,
  type MessageListActions,
  MessageListProvider,
  type MessageListState,
} from '@renderer/components/message-list'

const actions: MessageListActions = {
  regenerateMessage() {},
  navigateErrorTarget() {},
  openErrorDetail() {},
  openCitationsPanel() {},
  openFile() {},
  respondToolApproval: () => new Promise(() => {}),
  renderRegenerateModelPicker: ({ trigger }) => trigger,
}

const A_WHILE_AGO = new Date(Date.now() - 12_000)

interface MessageProps extends Partial<ShownMessage> {
  parts: MessagePart[]
  /** Shows the work on the answer from the beginning. */
  isUnfolded?: boolean
}

/** A message as a conversation shows it. */
export function Message({ parts, isUnfolded = false, ...fields }: MessageProps) {
  const id = useId()
  const message: ShownMessage = {
    id,
    role: 'assistant',
    topicId: 'gallery',
    assistantId: '',
    parentId: null,
    status: 'success',
    createdAt: A_WHILE_AGO.toISOString(),
    ...fields,
  }
  const renderConfig = { ...defaultMessageRenderConfig, thoughtAutoCollapse: !isUnfolded }
  const state = { messages: [message], partsByMessageId: { [id]: parts }, renderConfig }
  return (
    <MessageListProvider
      value={{ state: state as unknown as MessageListState, actions, meta: { selectionLayer: false } }}
    >
      <div className="w-full max-w-3xl text-base">
        <MessageContent message={message} />
      </div>
    </MessageListProvider>
  )
}

export const text = (content: string, state: 'done' | 'streaming' = 'done'): MessagePart => ({
  type: 'text',
  text: content,
  state,
})

export const thought = (content: string, thinkingMs?: number): MessagePart => ({
  type: 'reasoning',
  text: content,
  state: thinkingMs ? 'done' : 'streaming',
  providerMetadata: { zentri: { startedAt: A_WHILE_AGO.getTime(), ...(thinkingMs && { thinkingMs }) } },
})

export const call = (toolName: string, state: string, input: object, more: object = {}) =>
  ({
    type: 'dynamic-tool',
    toolName,
    toolCallId: `${toolName}-${state}`,
    state,
    input,
    ...more,
  }) as MessagePart

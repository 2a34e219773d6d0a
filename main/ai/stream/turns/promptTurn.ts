import type { ChatMessage } from '@shared/ai/chat'

import type { ChatRequest } from '../../requests/AiRequest'
import type { PreparedModel } from '../StreamExecution'
import type { StreamListener } from '../StreamListener'

/** One answer that no topic keeps: a translation, or a request of another program. */
export interface PromptStream extends Pick<
  ChatRequest,
  | 'messages'
  | 'assistantId'
  | 'mcpToolIds'
  | 'callOverrides'
  | 'contextOwner'
  | 'reasoningEffort'
  | 'fastMode'
  | 'usageContext'
  | 'records'
> {
  /** Chosen by the caller, as the stream's topic id. */
  streamId: string
  uniqueModelId: string
  /** In place of messages. */
  prompt?: string
  listener: StreamListener | StreamListener[]
  /** Milliseconds of silence after which the stream ends. */
  idleTimeoutMs?: number
}

export function preparePrompt({
  streamId: chatId,
  uniqueModelId,
  prompt = '',
  messages = [],
  idleTimeoutMs: timeout,
  ...options
}: Omit<PromptStream, 'listener'>): PreparedModel {
  const question: ChatMessage = { id: 'prompt-user', role: 'user', parts: [{ type: 'text', text: prompt }] }
  return {
    modelId: uniqueModelId,
    request: {
      ...options,
      chatId,
      trigger: 'submit-message',
      uniqueModelId,
      messages: messages.length > 0 ? messages : [question],
      ...(timeout !== undefined && { requestOptions: { timeout } }),
    },
  }
}

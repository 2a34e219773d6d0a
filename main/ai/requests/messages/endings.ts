import type { ChatMessage } from '@shared/ai/chat'
import type { SerializedError } from '@shared/ai/serializedError'
import {
  isToolUIPart,
  type MessagePart,
  type MessageStatus,
  readZentriMeta,
  STOPPED_CALL_ERROR,
  type ToolPartState,
  withZentriMeta,
} from '@shared/data/message'

/** How an answer is closed that did not come to its end. */

const TERMINAL_TOOL_STATES: readonly (ToolPartState | undefined)[] = [
  'output-available',
  'output-error',
  'output-denied',
  'cancelled',
]

/** The parts as they are stored, however the answer ended. */
export const closeParts = (parts: MessagePart[], status: MessageStatus, endedAt?: number): MessagePart[] =>
  finalizeInterruptedParts(parts, status, endedAt).map((part) =>
    part.type === 'text' && part.state === 'streaming' ? { ...part, state: 'done' as const } : part,
  )

/** No part of a stored answer may look as if somebody were still at it. */
export function finalizeInterruptedParts(
  parts: MessagePart[],
  status: MessageStatus,
  endedAt = Date.now(),
): MessagePart[] {
  if (status === 'success') return parts
  const isPaused = status === 'paused'
  const taskError = isPaused ? STOPPED_CALL_ERROR : 'Stream errored before task completed'
  const toolError = isPaused ? STOPPED_CALL_ERROR : 'Stream errored before tool completed'
  return parts.map((part) => {
    if (part.type === 'reasoning') return part.state === 'streaming' ? endThinking(part, endedAt) : part
    if (part.type === 'data-agent-task-event') {
      if (part.data.status !== 'in_progress') return part
      return { ...part, data: { ...part.data, status: 'error', error: part.data.error ?? taskError } }
    }
    if (!isToolUIPart(part) || TERMINAL_TOOL_STATES.includes(part.state)) return part
    return { ...part, state: 'output-error', errorText: part.errorText ?? toolError } as MessagePart
  })
}

function endThinking<Part extends MessagePart & { type: 'reasoning' }>(part: Part, endedAt: number): Part {
  const ended = { ...part, state: 'done' }
  const { startedAt, thinkingMs } = readZentriMeta(part) ?? {}
  if (!Number.isFinite(startedAt) || Number.isFinite(thinkingMs)) return ended
  return withZentriMeta(ended, { thinkingMs: Math.max(0, endedAt - startedAt!) } as never)
}

/** The answer as far as it came, and what ended it. */
export function mergeErrorIntoMessage(
  base: ChatMessage | undefined,
  error: SerializedError,
): ChatMessage & { role: 'assistant' } {
  return {
    id: base?.id ?? crypto.randomUUID(),
    role: 'assistant',
    parts: [...(base?.parts ?? []), { type: 'data-error', data: { ...error } }],
    ...(base?.metadata && { metadata: base.metadata }),
  }
}

import { createHash } from 'node:crypto'

import type { ChatMessage } from '@shared/ai/chat'
import { serializeError } from '@shared/ai/serializedError'
import { isToolUIPart } from '@shared/data/message'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'

import { loggerService } from '../../core/logger'
import { type Span, startSpan } from './spans'

const logger = loggerService.withContext('TurnSpans')

/**
 * Each model that answers a turn has a root span. All turns of a conversation stand side by side in its one trace, below
 * a span that exists only by its id.
 */

interface TurnMetadata {
  topicId?: string
  modelName?: string
  /** Of an agent's turn. */
  sessionId?: string
  turnId?: string
}

/** By this an agent's own program hangs its spans below the turn. */
export interface AgentRuntimeTraceContext extends Omit<TurnMetadata, 'sessionId' | 'turnId'> {
  traceId: string
  rootSpanId: string
  sessionId: string
  turnId: string
}

interface TurnHandle {
  traceId: string
  rootSpanId: string
  rootSpan: Span
  addEvent(name: string, attributes?: Record<string, unknown>): void
  end(status?: 'ok' | 'aborted' | 'error', error?: unknown): void
  toAgentRuntimeTraceContext(): AgentRuntimeTraceContext | undefined
}

export const deriveRootSpanId = (traceId: string): string =>
  createHash('sha256').update(traceId).digest('hex').slice(0, 16)

export function startAiChildTurnSpan(
  name: string,
  { attributes }: { attributes?: Record<string, unknown> },
  metadata: TurnMetadata,
  containerTraceId?: string,
): TurnHandle {
  const parent = containerTraceId
    ? { traceId: containerTraceId, spanId: deriveRootSpanId(containerTraceId) }
    : undefined
  const { topicId, modelName } = metadata
  return buildTurnHandle(startSpan(name, { attributes, parent, topicId, modelName }), metadata)
}

function buildTurnHandle(rootSpan: Span, metadata: TurnMetadata): TurnHandle {
  const { traceId, spanId: rootSpanId } = rootSpan.spanContext()
  const { topicId, modelName, sessionId, turnId } = metadata
  return {
    traceId,
    rootSpanId,
    rootSpan,
    addEvent: (name, attributes) => rootSpan.addEvent(name, attributes),
    end: (status = 'ok', error) => {
      if (status === 'ok') return rootSpan.end('OK')
      if (status === 'aborted') return rootSpan.end('ERROR', 'aborted')
      const failure = error === undefined ? undefined : serializeError(error)
      if (failure) rootSpan.recordException(failure)
      rootSpan.end('ERROR', failure?.message ?? 'error')
    },
    toAgentRuntimeTraceContext: () =>
      sessionId && turnId ? { topicId, modelName, traceId, rootSpanId, sessionId, turnId } : undefined,
  }
}

/** For turns that could not even begin. */
export function endTurnRootSpansWithError(turns: readonly { rootSpan?: Span }[], error: unknown): void {
  const failure = serializeError(error)
  for (const { rootSpan } of turns) {
    rootSpan?.recordException(failure)
    rootSpan?.end('ERROR', failure.message ?? 'error')
  }
}

const MAX_CONTENT = 32_000

export function applyTurnInputAttributes(
  span: Span,
  info: {
    operation: string
    topicId: string
    agentName?: string
    messages: readonly ChatMessage[]
    modelId: string
  },
): void {
  if (!span.isRecording()) return
  try {
    const { operation, topicId, agentName, messages, modelId: uniqueModelId } = info
    const { providerId, modelId } = isUniqueModelId(uniqueModelId)
      ? parseUniqueModelId(uniqueModelId)
      : { providerId: undefined, modelId: undefined }
    span.setAttributes({
      'gen_ai.operation.name': operation,
      'gen_ai.conversation.id': topicId,
      'gen_ai.agent.name': agentName,
      inputs: textOf(messages.findLast((message) => message.role === 'user')),
      'gen_ai.provider.name': providerId,
      'gen_ai.request.model': modelId,
    })
  } catch (error) {
    logger.warn('applyTurnInputAttributes failed', serializeError(error))
  }
}

export function applyTurnOutputAttributes(span: Span, answer: ChatMessage): void {
  if (!span.isRecording()) return
  try {
    const toolCalls = answer.parts.filter(isToolUIPart).length
    span.setAttributes({ outputs: textOf(answer), 'zs.tool_calls': toolCalls || undefined })
  } catch (error) {
    logger.warn('applyTurnOutputAttributes failed', serializeError(error))
  }
}

function textOf(message: ChatMessage | undefined): string | undefined {
  const text = message?.parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n')
  if (!text) return undefined
  return text.length > MAX_CONTENT ? `${text.slice(0, MAX_CONTENT)}…` : text
}

import type { LanguageModelUsage, Telemetry } from 'ai'

import type { SpanEntity } from '@shared/ai/spanEntity'
import { getErrorMessage, toError } from '@shared/utils/errorMessage'

import { MAX_BODY_BYTES, type TracedModel } from './httpTrace'
import { type Span, startSpan, withActiveSpan } from './spans'

/**
 * The calls of a model and of its tools during one run, each as a span below the turn's. Requests that a call sends hang
 * below it.
 */
export function createCallTelemetry({ topicId, modelName, parent }: TracedModel): Telemetry {
  let call: Span | undefined
  const start = (name: string, attributes: Record<string, unknown>) =>
    startSpan(name, { topicId, modelName, attributes, parent: parent?.spanContext() })

  const endCall = (error?: unknown) => {
    if (!call) return
    const failure = error === undefined ? undefined : toError(error)
    if (failure) call.recordException(failure)
    call.end(failure ? 'ERROR' : 'OK', failure?.message)
    call = undefined
  }

  return {
    onLanguageModelCallStart({ provider, modelId, messages, instructions, tools }) {
      endCall()
      call = start('ai.streamText.doStream', {
        'ai.operationId': 'ai.streamText.doStream',
        'ai.model.id': modelId,
        'ai.model.provider': provider,
        tags: 'PROVIDER-STREAM',
        inputs: describe({ instructions, messages, tools }),
      })
    },
    executeLanguageModelCall: ({ execute }) => (call ? withActiveSpan(call, execute) : execute()),
    onLanguageModelCallEnd({ content, finishReason, usage, performance }) {
      call?.setUsage(toSpanUsage(usage))
      call?.setAttributes({
        outputs: describe({ content, finishReason }),
        'ai.response.msToFirstChunk': performance.timeToFirstOutputMs,
        'ai.response.msToFinish': performance.responseTimeMs,
      })
      endCall()
    },
    onError: (error) => endCall(isEvent(error) ? error.error : error),
    onAbort: () => endCall(new Error('aborted')),

    async executeTool({ toolCallId, toolCall, execute }) {
      const span = start('ai.toolCall', {
        'ai.operationId': 'ai.toolCall',
        tags: 'TOOL-CALL',
        inputs: describe({ toolName: toolCall?.toolName, toolId: toolCallId, args: toolCall?.input }),
      })
      try {
        const result = await withActiveSpan(span, execute)
        span.setAttributes({ outputs: describe(result) })
        span.end('OK')
        return result
      } catch (error) {
        span.recordException(toError(error))
        span.end('ERROR', getErrorMessage(error))
        throw error
      }
    },
  }
}

const isEvent = (error: unknown): error is { error: unknown } =>
  typeof error === 'object' && error !== null && !(error instanceof Error) && 'error' in error

/** Pictures and files say little here. */
const LONGEST_TEXT = 32_000
const describe = (value: unknown): string =>
  (
    JSON.stringify(value, (_name, member: unknown) => {
      if (member instanceof Uint8Array) return `(${member.length} bytes)`
      return typeof member === 'string' && member.length > LONGEST_TEXT
        ? `${member.slice(0, LONGEST_TEXT)}…`
        : member
    }) ?? ''
  ).slice(0, MAX_BODY_BYTES)

function toSpanUsage(usage: LanguageModelUsage): SpanEntity['usage'] {
  const { inputTokens = 0, outputTokens = 0, totalTokens, inputTokenDetails, outputTokenDetails } = usage
  const { cacheReadTokens: cached } = inputTokenDetails
  const { reasoningTokens: reasoning } = outputTokenDetails
  return {
    prompt_tokens: inputTokens,
    completion_tokens: outputTokens,
    total_tokens: totalTokens ?? inputTokens + outputTokens,
    ...(cached !== undefined && { prompt_tokens_details: { cached_tokens: cached } }),
    ...(reasoning !== undefined && { completion_tokens_details: { reasoning_tokens: reasoning } }),
  }
}

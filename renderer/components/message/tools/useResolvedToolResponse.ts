import {
  type DeferredToolOutput,
  envelopeDisplayExcerpt,
  isDeferredToolOutput,
  isPersistedToolOutput,
} from '@shared/data/message'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { useMemo } from 'react'

import { useMessagePartsScopeId, useOptionalMessageListTopicId } from '@renderer/components/message-list'

import { extractOutputMetadata, toErrorResult } from './outputMetadata'
import type { ToolResponse } from './toolResponse'
import { useToolResult } from './useToolResult'

/** A call with its whole output, which is read once `isInSight`; until then with what is known of it. */
export function useResolvedToolResponse(toolResponse: ToolResponse, isInSight: boolean): ToolResponse {
  const topicId = useOptionalMessageListTopicId()
  const messageId = useMessagePartsScopeId()
  const placeholder = useMemo(
    () => findPlaceholder(toolResponse, topicId, messageId),
    [toolResponse, topicId, messageId],
  )
  const { data: result, error } = useToolResult(isInSight ? placeholder?.$deferredToolResult : undefined)
  return useMemo(() => {
    if (!placeholder) return toolResponse
    if (result) return { ...toolResponse, response: extractOutputMetadata(result.output).response }
    if (error) return { ...toolResponse, status: 'error', response: toErrorResult(getErrorMessage(error)) }
    const { excerpt } = placeholder
    if (!excerpt) return { ...toolResponse, status: 'invoking', response: undefined }
    return { ...toolResponse, response: [excerpt.head, '…', excerpt.tail].filter(Boolean).join('\n') }
  }, [toolResponse, placeholder, result, error])
}

export const isKeptElsewhere = ({ response }: ToolResponse): boolean =>
  isDeferredToolOutput(response) || isPersistedToolOutput(response)

function findPlaceholder(
  { response, toolCallId }: ToolResponse,
  topicId: string | undefined,
  messageId: string | undefined,
): DeferredToolOutput | undefined {
  if (isDeferredToolOutput(response)) return response
  if (!isPersistedToolOutput(response) || !topicId || !messageId) return undefined
  const excerpt = envelopeDisplayExcerpt(response.$persistedToolOutput)
  return { $deferredToolResult: { topicId, messageId, toolCallId }, excerpt }
}

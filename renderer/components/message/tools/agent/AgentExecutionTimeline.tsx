import { parse } from 'partial-json'
import { useDeferredValue, useMemo } from 'react'

import { isAskUserQuestionToolName, NAVIGATE_TOOL_NAME } from '../toolNames'
import { getCallName, isActiveStatus, type ToolResponse } from '../toolResponse'
import { AgentToolCallCard } from './AgentToolCallCard'
import { AskUserQuestionCard } from './AskUserQuestionCard'
import { NavigateToolInline } from './NavigateToolInline'

/** One step of an agent. */
export function AgentExecutionTimeline({ toolResponse }: { toolResponse: ToolResponse }) {
  const { toolCallId, tool, status, response, partialArguments } = toolResponse
  const input = usePartialJson(partialArguments) ?? toolResponse.arguments
  const toolName = getCallName(tool)
  if (toolName === NAVIGATE_TOOL_NAME) return <NavigateToolInline input={input} output={response} />
  if (isAskUserQuestionToolName(toolName)) {
    return <AskUserQuestionCard input={input} output={response} isStreaming={isActiveStatus(status)} />
  }
  // The to-dos have a place of their own, and what may not run yet is asked in the composer's place.
  if (toolName === 'TodoWrite' || status === 'waiting') return null
  return (
    <AgentToolCallCard
      toolCallId={toolCallId}
      toolName={toolName}
      input={input}
      output={response}
      status={status}
    />
  )
}

/** What there is of a JSON text. It is read when there is time for it, for it may grow with every frame. */
function usePartialJson(text: string | undefined): unknown {
  const latest = useDeferredValue(text)
  return useMemo(() => {
    if (!latest) return undefined
    try {
      return parse(latest) as unknown
    } catch {
      return undefined // Its first letters may say nothing yet.
    }
  }, [latest])
}

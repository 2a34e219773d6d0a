import { useOptionalMessageListActions } from '@renderer/components/message-list'
import { isRecord } from '@shared/utils/isRecord'

import { PlainOutput } from '../pieces/PlainOutput'
import { ToolDisclosure } from '../pieces/ToolDisclosure'
import { ToolStatusIndicator } from '../pieces/ToolStatusIndicator'
import { ToolStreamingContext } from '../pieces/streaming'
import { isValidAgentToolsType } from '../toolNames'
import { toText } from '../toolOutputs'
import { hasFailed, isActiveStatus, isGivenUp, type ToolStatus } from '../toolResponse'
import { renderTool } from './renderTool'
import { renderUnknownTool } from './UnknownTool'

interface AgentToolCallCardProps {
  toolCallId: string
  toolName: string
  input: unknown
  output: unknown
  status: ToolStatus
}

/** Their work is shown in a place of its own, where the page has one. */
const isSubagentTool = (toolName: string) => toolName === 'Agent' || toolName === 'Task'

/** A call that an agent has made. */
export function AgentToolCallCard({ toolCallId, toolName, input, output, status }: AgentToolCallCardProps) {
  const openAgentToolFlow = useOptionalMessageListActions()?.openAgentToolFlow
  const isStreaming = isActiveStatus(status)
  const hasError = hasFailed({ status, response: output })
  const call = { input: input ?? {}, output: isStreaming ? undefined : output, hasError }
  const item = isValidAgentToolsType(toolName)
    ? renderTool(toolName, call)
    : renderUnknownTool(toolName || 'Tool', call)
  const openFlow = () =>
    openAgentToolFlow?.({ toolCallId, toolName, title: getAgentToolFlowTitle(toolName, input) })
  return (
    <ToolDisclosure
      id={`agent-tool:${toolCallId}`}
      label={
        // What was given up or has failed reads as it did before: nobody has done it.
        <ToolStreamingContext value={isStreaming || isGivenUp(status) || hasError}>
          {item.label}
        </ToolStreamingContext>
      }
      trailing={
        (status !== 'done' || hasError) && (
          <ToolStatusIndicator
            status={status}
            hasError={hasError}
            errorText={hasError ? toText(output) : ''}
          />
        )
      }
      isStreaming={isStreaming}
      isOpenAtFirst={isStreaming && toolName === 'Workflow'}
      onOpenDetails={isSubagentTool(toolName) && openAgentToolFlow ? openFlow : undefined}
    >
      {(isSubagentTool(toolName) ? undefined : item.children) ??
        (hasError ? <PlainOutput output={output} /> : undefined)}
    </ToolDisclosure>
  )
}

function getAgentToolFlowTitle(toolName: string, input: unknown): string {
  if (typeof input === 'string') return input.trim() || toolName
  if (!isRecord(input)) return toolName
  const texts = ['description', 'subject', 'title', 'name'].map((field) => input[field])
  const lines = typeof input['prompt'] === 'string' ? input['prompt'].split(/\r?\n/) : []
  const title = [...texts, ...lines].find((text) => typeof text === 'string' && text.trim() !== '')
  return (title as string | undefined)?.trim() ?? toolName
}

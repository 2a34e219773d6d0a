import { createElement, type ComponentType, useRef } from 'react'

import { AgentExecutionTimeline } from './agent/AgentExecutionTimeline'
import { MessageChannelConfigTool } from './views/MessageChannelConfigTool'
import { MessageGenerateImageTool } from './views/MessageGenerateImageTool'
import { MessageKnowledgeSearchTool } from './views/MessageKnowledgeSearchTool'
import { MessageMcpTool } from './views/MessageMcpTool'
import { MessageMetaTool } from './views/MessageMetaTool'
import { MessageWebSearchTool } from './views/MessageWebSearchTool'
import {
  isAgentStepToolName,
  isChannelAuthQrCall,
  isGenerateImageToolName,
  isMetaToolName,
} from './toolNames'
import { getCallName, type ToolResponse } from './toolResponse'
import { useHasBeenInSight } from './useHasBeenInSight'
import { isKeptElsewhere, useResolvedToolResponse } from './useResolvedToolResponse'

type ToolResponseView = ComponentType<{ toolResponse: ToolResponse }>

/** One call of any tool. A large output is read when the call comes into sight. */
export function MessageTools({ toolResponse }: { toolResponse: ToolResponse }) {
  const frame = useRef<HTMLDivElement>(null)
  const isInSight = useHasBeenInSight(frame, isKeptElsewhere(toolResponse))
  const resolved = useResolvedToolResponse(toolResponse, isInSight)
  return (
    <div ref={frame} data-ui="chat.tool-call" className="flex min-w-0 flex-col">
      {createElement(chooseToolView(resolved), { toolResponse: resolved })}
    </div>
  )
}

const SEARCH_VIEWS: Readonly<Record<string, ToolResponseView>> = {
  kb_search: MessageKnowledgeSearchTool,
  builtin_knowledge_search: MessageKnowledgeSearchTool,
  web_search: MessageWebSearchTool,
  webSearch: MessageWebSearchTool,
  builtin_web_search: MessageWebSearchTool,
  builtin_web_search_preview: MessageWebSearchTool,
}

function chooseToolView(toolResponse: ToolResponse): ToolResponseView {
  const name = getCallName(toolResponse.tool)
  if (isChannelAuthQrCall(name, toolResponse.arguments)) return MessageChannelConfigTool
  if (isMetaToolName(name)) return MessageMetaTool
  if (Object.hasOwn(SEARCH_VIEWS, name)) return SEARCH_VIEWS[name]!
  if (isGenerateImageToolName(name)) return MessageGenerateImageTool
  return isAgentStepToolName(name) ? AgentExecutionTimeline : MessageMcpTool
}

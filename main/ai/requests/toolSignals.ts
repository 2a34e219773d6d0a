import { isFunctionCallingModel, type Model } from '@shared/data/model'

import { findMcpTools } from '../tools/mcpTools'
import type { ChatRequest } from './AiRequest'

/** What tells before the tools are chosen which kinds of them a request is going to have. */
export interface RequestToolSignals {
  mcpToolIds: ReadonlySet<string>
  hasAnyKnowledgeBase: boolean
}

export async function resolveRequestToolSignals(
  request: ChatRequest,
  model: Model,
): Promise<RequestToolSignals> {
  return {
    mcpToolIds: new Set(isFunctionCallingModel(model) ? await resolveMcpToolIds(request) : []),
    hasAnyKnowledgeBase: !!request.knowledgeBaseIds?.length,
  }
}

async function resolveMcpToolIds({
  mcpToolIds,
  assistantId,
  missingToolsSink,
}: ChatRequest): Promise<readonly string[]> {
  if (mcpToolIds || !assistantId) return mcpToolIds ?? []
  return (await findMcpTools()?.resolveAssistantMcpToolIds(assistantId, missingToolsSink)) ?? []
}

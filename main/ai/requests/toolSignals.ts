import type { AiRequest } from './AiRequest'

/** What tells before the tools are chosen which kinds of them a request is going to have. */
export interface RequestToolSignals {
  mcpToolIds: ReadonlySet<string>
  hasAnyKnowledgeBase: boolean
}

export const resolveRequestToolSignals = (request: AiRequest): RequestToolSignals => ({
  mcpToolIds: new Set(request.mcpToolIds),
  hasAnyKnowledgeBase: !!request.knowledgeBaseIds?.length,
})

import type { ModelMessage, ToolExecutionOptions } from 'ai'

/** A file of the conversation that a tool may read. */
export interface FileAttachmentRef {
  fileEntryId: string
  /** The name under which the model asks for it; no two are equal. */
  handle: string
  displayName: string
}

/** What the application's tools know of the request that calls them. */
export interface RequestContext {
  topicId?: string
  /** The id of the answering message; else one of the request's own. */
  requestId: string
  abortSignal?: AbortSignal
  fileAttachments: readonly FileAttachmentRef[]
  knowledgeBaseIds?: readonly string[]
  /** Paths of large outputs that were put aside during this conversation. */
  persistedOutputPaths: Set<string>
  toolOutputCharCap?: number
}

interface ToolCallContext {
  request: RequestContext
  toolCallId: string
  messages: ModelMessage[]
}

/** Every tool of the application begins with this. */
export function getToolCallContext(options: ToolExecutionOptions<unknown>): ToolCallContext {
  const { context, toolCallId, messages } = options
  if (!isRequestContext(context)) {
    throw new Error(
      'Tool execute called without RequestContext. AiService.buildAgentParams must thread RequestContext through agentSettings.experimental_context.',
    )
  }
  return { request: context, toolCallId, messages }
}

const isRequestContext = (value: unknown): value is RequestContext =>
  typeof value === 'object' && value !== null && 'requestId' in value && 'persistedOutputPaths' in value

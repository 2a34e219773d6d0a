import type { DynamicToolUIPart, FileUIPart, ReasoningUIPart, TextUIPart, ToolUIPart } from 'ai'
import type { UIMessagePart, UITools } from 'ai'

/**
 * A part of a message: the SDK's own types, our data parts, and tool calls with one more state. Stored parts of unknown
 * types are kept as they are.
 */
export type MessagePart = UIMessagePart<DataParts, UITools> | CancelledToolPart

export type TextPart = TextUIPart
export type ReasoningPart = ReasoningUIPart
export type FilePart = FileUIPart
export type ToolPart = ToolUIPart | DynamicToolUIPart | CancelledToolPart
export type ToolPartState = ToolPart['state']

/** A tool call that was ended before it had a result; the SDK has no such state. */
type CancelledToolPart = Pick<
  DynamicToolUIPart,
  'toolCallId' | 'title' | 'providerExecuted' | 'callProviderMetadata'
> & {
  type: 'dynamic-tool' | `tool-${string}`
  toolName?: string
  state: 'cancelled'
  input?: unknown
  output?: never
  errorText?: string
  approval?: { id: string; approved?: boolean; reason?: string }
}

/** Stored as the error of a tool call that ended because the user stopped the answer. */
export const STOPPED_CALL_ERROR = 'Interrupted by user'

export type DataPart<Name extends keyof DataParts = keyof DataParts> = {
  [N in Name]: { type: `data-${N}`; id?: string; data: DataParts[N] }
}[Name]

/** Content of the data parts, by the name after "data-". */
export type DataParts = {
  /** The context boundary: messages before it are not sent to the model any more. */
  clear: Record<string, never>
  /** The knowledge bases that the turn may search. */
  'knowledge-scope': { baseIds: string[] }
  code: { content: string; language?: string }
  translation: { content: string; targetLanguage: string; sourceLanguage?: string }
  /** The summary that replaced older messages. */
  compact: { content: string; compactedContent?: string }
  'compaction-anchor': {
    status: 'compacting' | 'done' | 'failed'
    /** Why compaction failed, if that is known. */
    reason?: string
    phase: 'in-loop' | 'agent-session'
    startedAt?: string
    completedAt?: string
    durationMs?: number
    preTokens?: number
    postTokens?: number
    foldedCount?: number
    trigger?: string
  }
  /** Tells the user that an MCP server was not ready when the answer began. */
  'missing-tools': { serverName: string }
  'conversation-reset': Record<string, never>
  /**
   * Why an answer is incomplete: the service ended it, an agent reached its limit of steps, or its program was
   * interrupted.
   */
  cut: { reason: 'length' | 'content-filter' | 'steps' | 'interrupted' }
  error: { name: string | null; message: string | null; stack: string | null; [field: string]: unknown }
  video: { url?: string; filePath?: string; videoPath?: string; startTime?: number }
  'agent-task-event': {
    taskId: string
    event?: 'started' | 'progress' | 'updated' | 'notification'
    status?: string
    toolUseId?: string
    title?: string
    activeText?: string
    description?: string
    summary?: string
    prompt?: string
    taskType?: string
    subagentType?: string
    workflowName?: string
    lastToolName?: string
    outputFile?: string
    error?: string
    usage?: { totalTokens?: number; toolUses?: number; durationMs?: number }
    isBackgrounded?: boolean
    skipTranscript?: boolean
  }
}

const CLEAR_CONTEXT_PART_TYPE = 'data-clear'
export const KNOWLEDGE_SCOPE_PART_TYPE = 'data-knowledge-scope'

export function isMessagePart(value: unknown): value is MessagePart {
  return typeof value === 'object' && value !== null && 'type' in value && typeof value.type === 'string'
}

export function isToolPartType(type: string): boolean {
  return type === 'dynamic-tool' || type.startsWith('tool-')
}

export function isToolUIPart(part: { type: string }): part is ToolPart {
  return isToolPartType(part.type)
}

export function createClearContextPart(): DataPart<'clear'> {
  return { type: CLEAR_CONTEXT_PART_TYPE, data: {} }
}

export function hasClearContextPart(parts: readonly MessagePart[]): boolean {
  return parts.some((part) => part.type === CLEAR_CONTEXT_PART_TYPE)
}

function isDataUIPart(part: { type: string }): part is DataPart {
  return part.type.startsWith('data-')
}

/** Name of the tool: "tool-read" has it in its type, a dynamic call in a field. */
export function getToolNameFromPart(part: ToolPart): string {
  return part.type === 'dynamic-tool' ? (part.toolName ?? '') : part.type.slice('tool-'.length)
}

const SHOWN_DATA_PARTS: ReadonlySet<string> = new Set<DataPart['type']>([
  'data-code',
  'data-translation',
  'data-compact',
  'data-compaction-anchor',
  'data-missing-tools',
  'data-conversation-reset',
  'data-cut',
  'data-error',
  'data-video',
])

/** Whether a part has nothing to show to the user; unknown data parts have not. */
export function isHiddenPart(part: { type: string }): boolean {
  return part.type === 'step-start' || (isDataUIPart(part) && !SHOWN_DATA_PARTS.has(part.type))
}

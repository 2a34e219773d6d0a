import type { DynamicToolUIPart, FileUIPart, ReasoningUIPart, TextUIPart, ToolUIPart } from 'ai'
import type { UIMessagePart, UITools } from 'ai'

/**
 * One piece of a message: the SDK's own kinds, our data parts, and tool calls with one more state. Stored
 * parts of a kind that we don't know are kept as they are.
 */
export type MessagePart = UIMessagePart<DataParts, UITools> | CancelledToolPart

export type TextPart = TextUIPart
export type ReasoningPart = ReasoningUIPart
export type FilePart = FileUIPart
export type ToolPart = ToolUIPart | DynamicToolUIPart | CancelledToolPart
export type ToolPartState = ToolPart['state']

/** A call that was ended before it had a result; the SDK has no such state. */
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

/** What is stored as the error of a call that ended because the person has stopped the answer. */
export const STOPPED_CALL_ERROR = 'Interrupted by user'

export type DataPart<Name extends keyof DataParts = keyof DataParts> = {
  [N in Name]: { type: `data-${N}`; id?: string; data: DataParts[N] }
}[Name]

/** What a data part holds, by the name after "data-". */
export type DataParts = {
  /** The context boundary: messages before it are not sent to the model any more. */
  clear: Record<string, never>
  /** The knowledge bases that the turn may search. */
  'knowledge-scope': { baseIds: string[] }
  code: { content: string; language?: string }
  translation: { content: string; targetLanguage: string; sourceLanguage?: string }
  /** The summary that took the place of older messages. */
  compact: { content: string; compactedContent?: string }
  'compaction-anchor': {
    status: 'compacting' | 'done' | 'failed'
    /** Why it has failed, where somebody said so. */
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
  /** An MCP server wasn't ready when the answer began. */
  'missing-tools': { serverName: string }
  'conversation-reset': Record<string, never>
  /**
   * The service has ended the answer before it was complete, an agent has made as many steps as it may, or its program was
   * cut off.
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

/** "tool-read" is called by its type, a dynamic call by its own field. */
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

/** Parts that tell the application something and the reader nothing; unknown data parts are among them. */
export function isHiddenPart(part: { type: string }): boolean {
  return part.type === 'step-start' || (isDataUIPart(part) && !SHOWN_DATA_PARTS.has(part.type))
}

import { jsonSchema, type ProviderMetadata, type ToolSet } from 'ai'

import type { ChatMessage } from '@shared/ai/chat'
import { type FilePart, isToolUIPart, type MessagePart } from '@shared/data/message'

import type { CallOverrides } from '../../ai/requests/AiRequest'
import { recallCall } from '../callMemory'
import type { ToolNames } from '../toolNames'

/** What requests of all dialects are made into. */

export const textPart = (text: string): MessagePart => ({ type: 'text', text })

export const messageOf = (role: ChatMessage['role'], parts: MessagePart[]): ChatMessage => ({
  id: crypto.randomUUID(),
  role,
  parts,
})

/** Of OpenAI's languages. */
export function roleOf(role: string): ChatMessage['role'] {
  if (role === 'system' || role === 'developer') return 'system'
  return role === 'assistant' ? role : 'user'
}

/** Brings messages into the order that all services take. */
export function arrange(messages: readonly ChatMessage[]): ChatMessage[] {
  const said = messages.filter(({ parts }) => parts.length > 0)
  const start = said.findIndex(({ role }) => role !== 'system')
  return said.map((message, index) => {
    if (message.role === 'assistant') return withThoughts(message)
    // Instructions stand at the beginning; later ones are part of what the user says.
    return message.role === 'system' && start >= 0 && index > start ? { ...message, role: 'user' } : message
  })
}

/** The client may have dropped the thoughts that led to its calls, or their signature. */
function withThoughts(message: ChatMessage): ChatMessage {
  const { parts } = message
  const call = parts.find(isToolUIPart)
  const thoughts = call && recallCall(call.toolCallId)?.thoughts
  if (!thoughts?.length || parts.some((part) => part.type === 'reasoning' && part.providerMetadata)) {
    return message
  }
  return { ...message, parts: [...thoughts, ...parts.filter(({ type }) => type !== 'reasoning')] }
}

export const base64File = (mediaType: string, data: string, filename?: string): FilePart => ({
  type: 'file',
  mediaType,
  url: `data:${mediaType};base64,${data}`,
  ...(filename && { filename }),
})

/** A file by its address, which may hold the file itself. */
export function fileAt(url: string, usualType: string, filename?: string): FilePart {
  const mediaType = /^data:([^;,]+)/.exec(url)?.[1] ?? usualType
  return { type: 'file', mediaType, url, ...(filename && { filename }) }
}

export interface ToolResult {
  output: string
  isError?: boolean
  /** Pictures and files: outputs reach models as text, so these follow in the user's next message. */
  relocatedParts: MessagePart[]
}

/** Puts a result together of its lines and its files. Each file is named where it stood. */
export function toToolResult(toolCallId: string, content: readonly (string | FilePart)[]): ToolResult {
  const relocatedParts: MessagePart[] = []
  const lines = content.map((item) => {
    if (typeof item === 'string') return item
    const anchor = `[Attachment ${relocatedParts.length / 2 + 1} of tool call ${toolCallId}]`
    relocatedParts.push(textPart(anchor), item)
    const kind = [item.mediaType, item.filename].filter(Boolean).join(', ')
    return `${anchor} (${kind}): attached in the following user message`
  })
  return { output: lines.join('\n'), relocatedParts }
}

/** A call of the client's tool, with its result if there is one. */
export function toolCallPart(
  call: { id: string; name: string; input: unknown; metadata?: ProviderMetadata },
  result: ToolResult | undefined,
  names: ToolNames,
): MessagePart {
  const metadata = call.metadata ?? recallCall(call.id)?.metadata
  const part = {
    type: 'dynamic-tool' as const,
    toolName: names.toProviderToolName(call.name),
    toolCallId: call.id,
    input: call.input,
    ...(metadata && { callProviderMetadata: metadata }),
  }
  if (!result) return { ...part, state: 'input-available' }
  if (result.isError) return { ...part, state: 'output-error', errorText: result.output }
  return { ...part, state: 'output-available', output: result.output }
}

interface OfferedTool {
  name: string
  description?: string
  schema?: Record<string, unknown>
}

/** "auto", "none", "required", or the one tool that is to be called. */
export function toToolChoice(
  wish: { mode?: string; name?: string } | undefined,
  names: ToolNames,
): CallOverrides['toolChoice'] {
  const { mode, name } = wish ?? {}
  if (name !== undefined) return { type: 'tool', toolName: names.toProviderToolName(name) }
  return mode === 'auto' || mode === 'none' || mode === 'required' ? { type: mode } : undefined
}

/** The client runs its tools itself: none has an `execute`, and each schema goes on as it came. */
export function toToolSet(tools: readonly OfferedTool[], names: ToolNames): ToolSet | undefined {
  if (tools.length === 0) return undefined
  return Object.fromEntries(
    tools.map(({ name, description = '', schema = { type: 'object', properties: {} } }) => [
      names.toProviderToolName(name),
      { description, inputSchema: jsonSchema(schema), strict: false },
    ]),
  )
}

import { jsonSchema, type ToolSet } from 'ai'

import type { ChatMessage } from '@shared/ai/chat'
import type { FilePart, MessagePart } from '@shared/data/message'

import { recallCallMetadata } from '../callMetadata'
import type { ToolNames } from '../toolNames'

/** What requests of all dialects are made into. */

export const textPart = (text: string): MessagePart => ({ type: 'text', text })

export const messageOf = (role: ChatMessage['role'], parts: MessagePart[]): ChatMessage => ({
  id: crypto.randomUUID(),
  role,
  parts,
})

export const base64File = (mediaType: string, data: string, filename?: string): FilePart => ({
  type: 'file',
  mediaType,
  url: `data:${mediaType};base64,${data}`,
  ...(filename && { filename }),
})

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
  call: { id: string; name: string; input: unknown },
  result: ToolResult | undefined,
  names: ToolNames,
): MessagePart {
  const metadata = recallCallMetadata(call.id)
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

export interface OfferedTool {
  name: string
  description?: string
  schema?: Record<string, unknown>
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

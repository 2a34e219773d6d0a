import type { SDKAssistantMessage, SDKPartialAssistantMessage } from '@anthropic-ai/claude-agent-sdk'

import type { ChatChunk } from '@shared/ai/chat'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSON } from '@shared/utils/parseJson'

import { findMediaContent, normalizeToolResult, type ToolResultBlock, toolResultsOf } from './toolResults'

type StreamEvent = SDKPartialAssistantMessage['event']

/** What is known of a tool beyond the name by which the model calls it. */
export interface ToolDescription {
  type: 'mcp' | 'provider'
  name?: string
  description?: string
  serverId?: string
  serverName?: string
}

interface ToolCall {
  id: string
  name: string
  parentId: string | undefined
  /** As far as the model has written it. */
  input: string
  state: 'begun' | 'called' | 'answered'
}

type OpenText = { type: 'text' | 'reasoning'; id: string }
type OpenBlock = OpenText | { type: 'tool'; call: ToolCall }

/**
 * Turns what one voice of the program says, the agent's own or a subagent's, into the pieces of a message. All of it
 * comes twice, first as it is written and then whole: what the stream has brought is not said again.
 */
export class AnswerWriter {
  private readonly blocks = new Map<number, OpenBlock>()
  private readonly calls = new Map<string, ToolCall>()
  private readonly denied = new Set<string>()
  /** Which response is being streamed, and how much of its text has not come whole yet. */
  private streamed = { messageId: '', length: 0 }
  private hasComeWhole = false
  /** Texts of which only the stream has told: its connection may have broken. */
  private cut: OpenText[] = []
  /** They are about to be said anew. */
  private stale: OpenText[] = []

  constructor(
    private readonly write: (chunk: ChatChunk) => void,
    private readonly describeTool: (name: string) => ToolDescription,
    /** The call of the subagent that speaks. */
    private readonly parentId?: string,
  ) {}

  knowsCall(toolCallId: string): boolean {
    return this.calls.has(toolCallId)
  }

  /** Its result will say why. */
  markDenied(toolCallId: string): void {
    this.denied.add(toolCallId)
  }

  /** The connection broke, and the service is asked for the same response: its texts take the place of what had come. */
  beginAgain(): void {
    this.stale.push(...this.cut.splice(0))
  }

  // ---- as it is written ---------------------------------------------------------------------------------

  takeEvent(event: StreamEvent): void {
    switch (event.type) {
      case 'message_start':
        this.streamed = { messageId: event.message.id, length: 0 }
        this.blocks.clear()
        this.endTexts(this.cut)
        return
      case 'content_block_start':
        return this.beginBlock(event.index, event.content_block)
      case 'content_block_delta':
        return this.continueBlock(event.index, event.delta)
      case 'content_block_stop':
        return this.endBlock(event.index)
    }
  }

  private endTexts(texts: OpenText[]): void {
    for (const { type, id } of texts.splice(0)) this.write({ type: `${type}-end`, id })
  }

  private beginBlock(
    index: number,
    block: Extract<StreamEvent, { type: 'content_block_start' }>['content_block'],
  ) {
    if (block.type === 'text') this.beginText(index, 'text')
    else if (block.type === 'thinking') this.beginText(index, 'reasoning')
    else if (isToolUse(block)) this.blocks.set(index, { type: 'tool', call: this.beginCall(block) })
    else this.takeResults([block])
  }

  private beginText(index: number, type: OpenText['type']): void {
    this.hasComeWhole = false
    this.blocks.set(index, { type, id: this.startText(type) })
  }

  private startText(type: OpenText['type']): string {
    const at = this.stale.findIndex((text) => text.type === type)
    const id = at < 0 ? crypto.randomUUID() : this.stale.splice(at, 1)[0]!.id
    this.write({ type: `${type}-start`, id, ...this.ofParent() })
    return id
  }

  private continueBlock(
    index: number,
    delta: Extract<StreamEvent, { type: 'content_block_delta' }>['delta'],
  ) {
    const block = this.blocks.get(index)
    if (!block) return
    if (delta.type === 'text_delta' && block.type === 'text' && delta.text) {
      this.streamed.length += delta.text.length
      this.write({ type: 'text-delta', id: block.id, delta: delta.text })
    } else if (delta.type === 'thinking_delta' && block.type === 'reasoning' && delta.thinking) {
      this.write({ type: 'reasoning-delta', id: block.id, delta: delta.thinking })
    } else if (delta.type === 'input_json_delta' && block.type === 'tool' && delta.partial_json) {
      const { call } = block
      const inputTextDelta = delta.partial_json
      call.input += inputTextDelta
      if (call.input.length > MOST_SHOWN_AT_ONCE) return // The rest comes with the whole of it.
      this.write({ type: 'tool-input-delta', toolCallId: call.id, inputTextDelta })
    }
  }

  private endBlock(index: number): void {
    const block = this.blocks.get(index)
    this.blocks.delete(index)
    if (!block) return
    if (block.type === 'tool') this.completeCall(block.call, parseJSON(block.call.input) ?? {})
    else if (this.hasComeWhole) this.write({ type: `${block.type}-end`, id: block.id })
    else this.cut.push(block)
  }

  // ---- whole --------------------------------------------------------------------------------------------

  takeMessage({ message }: Pick<SDKAssistantMessage, 'message'>): void {
    this.hasComeWhole = true
    const isFromProgram = message.model === '<synthetic>'
    for (const block of message.content) {
      if (block.type === 'text') this.takeText(message.id, isFromProgram ? keepLines(block.text) : block.text)
      else if (isToolUse(block)) this.completeCall(this.beginCall(block), block.input)
    }
    this.takeResults(message.content)
  }

  private takeText(messageId: string, text: string): void {
    const known = messageId === this.streamed.messageId ? Math.min(this.streamed.length, text.length) : 0
    this.streamed.length -= known
    this.writeText(text.slice(known))
  }

  writeText(text: string): void {
    if (!text) return
    const id = this.startText('text')
    this.write({ type: 'text-delta', id, delta: text })
    this.write({ type: 'text-end', id })
  }

  /** Nothing of it is left open. */
  finish(): void {
    for (const index of this.blocks.keys()) this.endBlock(index)
    this.endTexts(this.cut)
    this.endTexts(this.stale)
    for (const { id, name, state } of this.calls.values()) {
      if (state !== 'answered')
        this.takeResult({ id, name, content: 'Ended without a result', isError: true })
    }
  }

  // ---- tools --------------------------------------------------------------------------------------------

  private beginCall({ id, name }: { id: string; name: string }): ToolCall {
    const known = this.calls.get(id)
    if (known) return known
    const call: ToolCall = { id, name, parentId: this.parentId, input: '', state: 'begun' }
    this.calls.set(id, call)
    this.write({ type: 'tool-input-start', ...this.describe(call) })
    return call
  }

  private completeCall(call: ToolCall, input: unknown): void {
    if (call.state !== 'begun') return
    call.state = 'called'
    call.input = ''
    this.write({ type: 'tool-input-available', ...this.describe(call), input: cutLongTexts(input) })
  }

  takeResults(content: unknown): void {
    for (const result of toolResultsOf(content)) this.takeResult(result)
  }

  private takeResult({ id, name, content, isError }: ToolResultBlock): void {
    const call = this.calls.get(id) ?? this.beginCall({ id, name })
    if (call.state === 'answered') return
    this.completeCall(call, parseJSON(call.input) ?? {})
    call.state = 'answered'
    const shared = { toolCallId: id, dynamic: true, providerExecuted: true }
    if (this.denied.has(id)) return this.write({ type: 'tool-output-denied', toolCallId: id })
    if (isError) {
      const errorText = typeof content === 'string' ? content : JSON.stringify(content)
      return this.write({ type: 'tool-output-error', ...shared, errorText })
    }
    this.write({ type: 'tool-output-available', ...shared, output: this.toOutput(call, content) })
  }

  private toOutput(call: ToolCall, content: unknown): unknown {
    const { type, ...metadata } = this.describeTool(call.name)
    if (type !== 'mcp') return normalizeToolResult(content)
    const output = findMediaContent(content) ?? normalizeToolResult(content)
    const { serverName = 'MCP', serverId = serverName } = metadata
    return { content: output, metadata: { ...metadata, type, serverName, serverId } }
  }

  private describe({ id: toolCallId, name: toolName, parentId }: ToolCall) {
    const tool = this.describeTool(toolName)
    const { serverId, serverName } = tool
    return {
      toolCallId,
      toolName,
      providerExecuted: true,
      dynamic: true,
      providerMetadata: {
        'claude-code': { parentToolCallId: parentId ?? null, ...(serverId && { serverId, serverName }) },
        zentri: { transport: 'claude-agent', tool: { ...tool } },
      },
    } as const
  }

  /** By this the views show the words of a subagent with its call. */
  private ofParent() {
    return this.parentId && { providerMetadata: { 'claude-code': { parentToolCallId: this.parentId } } }
  }
}

/** What the program itself says is laid out for a terminal, if it isn't Markdown. */
const keepLines = (text: string): string =>
  /\S\n\S/.test(text) && !/^\s*(?:#|\||[-*] |\d+\. )|\*\*|`/m.test(text) ? `\`\`\`\n${text}\n\`\`\`` : text

const isToolUse = (block: {
  type: string
}): block is { type: string; id: string; name: string; input: unknown } =>
  /^(?:server_|mcp_)?tool_use$/.test(block.type) && isRecord(block)

/** Of what a tool is given, in characters: an agent may write large files, which nobody reads in the call. */
const MOST_SHOWN_AT_ONCE = 200_000

function cutLongTexts(input: unknown): unknown {
  if (!isRecord(input)) return input
  const cut = (value: unknown) =>
    typeof value === 'string' && value.length > MOST_SHOWN_AT_ONCE
      ? `${value.slice(0, MOST_SHOWN_AT_ONCE)}… (${value.length - MOST_SHOWN_AT_ONCE} more characters)`
      : value
  return Object.fromEntries(Object.entries(input).map(([name, value]) => [name, cut(value)]))
}

import { z } from 'zod'

import type { ChatChunk } from '@shared/ai/chat'
import type { FilePart, MessagePart } from '@shared/data/message'

import { mapAnthropicThinking } from '../reasoning'
import { ToolNames } from '../toolNames'
import type { Dialect, ReadRequest, WriterOptions } from './dialect'
import {
  arrange,
  base64File,
  messageOf,
  textPart,
  toolCallPart,
  type ToolResult,
  toToolChoice,
  toToolResult,
  toToolSet,
} from './parts'
import { blockOf, optional } from './schemas'
import { findProof, formatEvent, StreamWriter } from './StreamWriter'

/** The Messages API. Agents speak it as well. */

// ---- requests ---------------------------------------------------------------------------------------------

const SourceSchema = z.looseObject({
  type: z.string(),
  media_type: optional(z.string()),
  data: optional(z.string()),
  url: optional(z.string()),
})
type Source = z.infer<typeof SourceSchema>

const contentBlocks = {
  text: z.object({ type: z.literal('text'), text: z.string() }),
  image: z.object({ type: z.literal('image'), source: SourceSchema }),
  document: z.object({
    type: z.literal('document'),
    source: SourceSchema,
    title: optional(z.string()),
  }),
  tool_reference: z.object({ type: z.literal('tool_reference'), tool_name: z.string() }),
}
const ResultContentSchema = z.union([z.string(), z.array(blockOf(contentBlocks))])

const BlockSchema = blockOf({
  ...contentBlocks,
  thinking: z.object({ type: z.literal('thinking'), thinking: z.string(), signature: optional(z.string()) }),
  redacted_thinking: z.object({ type: z.literal('redacted_thinking'), data: z.string() }),
  tool_use: z.object({
    type: z.literal('tool_use'),
    id: z.string(),
    name: z.string(),
    input: z.unknown(),
  }),
  tool_result: z.object({
    type: z.literal('tool_result'),
    tool_use_id: z.string(),
    content: optional(ResultContentSchema),
    is_error: optional(z.boolean()),
  }),
})
type Block = z.infer<typeof BlockSchema>

const AnswerFormatSchema = z.looseObject({
  type: z.string(),
  schema: optional(z.record(z.string(), z.unknown())),
})

const AnthropicRequestSchema = z.looseObject({
  model: z.string(),
  messages: z.array(z.object({ role: z.string(), content: z.union([z.string(), z.array(BlockSchema)]) })),
  system: optional(z.union([z.string(), z.array(blockOf({ text: contentBlocks.text }))])),
  max_tokens: optional(z.number()),
  stream: optional(z.boolean()),
  temperature: optional(z.number()),
  top_p: optional(z.number()),
  top_k: optional(z.number()),
  stop_sequences: optional(z.array(z.string())),
  thinking: optional(z.looseObject({ type: z.string(), budget_tokens: optional(z.number()) })),
  output_config: optional(
    z.looseObject({ effort: optional(z.string()), format: optional(AnswerFormatSchema) }),
  ),
  /** As it was called at first. */
  output_format: optional(AnswerFormatSchema),
  tool_choice: optional(z.looseObject({ type: z.string(), name: optional(z.string()) })),
  tools: optional(
    z.array(
      z.looseObject({
        type: optional(z.string()),
        name: z.string(),
        description: optional(z.string()),
        input_schema: optional(z.record(z.string(), z.unknown())),
      }),
    ),
  ),
})
export type AnthropicRequest = z.infer<typeof AnthropicRequestSchema>

function read(body: AnthropicRequest): ReadRequest {
  // Tools without a schema are the service's own, such as its web search; nobody could answer their calls.
  const tools = (body.tools ?? []).filter((tool) => tool.input_schema !== undefined)
  const toolNames = new ToolNames(tools.map(({ name }) => name))
  const format = body.output_config?.format ?? body.output_format
  return {
    messages: toUIMessages(body, toolNames),
    toolNames,
    tools: toToolSet(
      tools.map(({ input_schema: schema, ...tool }) => ({ ...tool, schema })),
      toolNames,
    ),
    toolChoice: toToolChoice(readToolChoice(body.tool_choice), toolNames),
    jsonAnswer: format?.type === 'json_schema' ? { schema: format.schema } : undefined,
    sampling: {
      maxOutputTokens: body.max_tokens,
      temperature: body.temperature,
      topP: body.top_p,
      topK: body.top_k,
      stopSequences: body.stop_sequences,
    },
    resolveReasoning: (provider, model) =>
      mapAnthropicThinking(provider, model, body.thinking, body.output_config?.effort),
  }
}

const readToolChoice = ({ type: mode, name }: NonNullable<AnthropicRequest['tool_choice']> = { type: '' }) =>
  mode === 'tool' ? { name } : { mode: mode === 'any' ? 'required' : mode }

function toUIMessages({ system = [], messages }: AnthropicRequest, names: ToolNames) {
  const results = new Map<string, ToolResult>()
  for (const block of messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content))) {
    if (block.type !== 'tool_result') continue
    const { tool_use_id: id, content = '', is_error: isError } = block
    results.set(id, { ...toolResultToOutput(id, content), isError })
  }
  const said = messages.map(({ role, content }) => {
    const parts =
      typeof content === 'string'
        ? content === ''
          ? []
          : [textPart(content)]
        : content.flatMap((block) => toParts(block, results, names))
    // Agents put reminders of the system between the messages.
    return messageOf(role === 'assistant' ? role : 'user', parts)
  })
  const instructions =
    typeof system === 'string'
      ? system
      : system.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n')
  return arrange(instructions ? [messageOf('system', [textPart(instructions)]), ...said] : said)
}

function toParts(block: Block, results: ReadonlyMap<string, ToolResult>, names: ToolNames): MessagePart[] {
  switch (block.type) {
    case 'text':
      return [textPart(block.text)]
    case 'thinking':
      return [thinkingPart(block.thinking, block.signature ? { signature: block.signature } : undefined)]
    case 'redacted_thinking':
      return [thinkingPart('', { redactedData: block.data })]
    case 'image':
    case 'document':
      return [toFile(block) ?? []].flat()
    case 'tool_use':
      return [toolCallPart({ ...block, input: block.input ?? {} }, results.get(block.id), names)]
    case 'tool_result':
      return results.get(block.tool_use_id)!.relocatedParts
    default:
      return []
  }
}

/** Claude goes on with its thoughts only when it gets them back as it signed them, wherever it runs. */
const thinkingPart = (text: string, proof?: Record<string, string>): MessagePart => ({
  type: 'reasoning',
  text,
  ...(proof && { providerMetadata: { anthropic: proof, bedrock: proof } }),
})

function toFile(block: { type: 'image' | 'document'; source: Source; title?: string }): FilePart | undefined {
  const { source, type, title: filename } = block
  const usual = type === 'image' ? 'image/*' : 'application/pdf'
  const { media_type: mediaType = usual, data, url } = source
  if (source.type === 'base64' && data !== undefined) return base64File(mediaType, data, filename)
  if (source.type === 'text' && data !== undefined) {
    return base64File('text/plain', Buffer.from(data).toString('base64'), filename ?? 'document.txt')
  }
  return source.type === 'url' && url ? { type: 'file', mediaType: usual, url } : undefined
}

function toolResultToOutput(id: string, content: z.infer<typeof ResultContentSchema>): ToolResult {
  if (typeof content === 'string') return { output: content, relocatedParts: [] }
  return toToolResult(
    id,
    content.flatMap((block) => {
      if (block.type === 'text') return block.text
      // Agents offer most tools only once the model has looked them up. Without a word it takes them for missing.
      if (block.type === 'tool_reference') return `${block.tool_name} can be called now`
      return block.type === 'image' || block.type === 'document' ? (toFile(block) ?? []) : []
    }),
  )
}

// ---- answers ----------------------------------------------------------------------------------------------

type ContentBlock =
  | { type: 'text'; text: string; citations: null }
  | { type: 'thinking'; thinking: string; signature: string }
  | { type: 'redacted_thinking'; data: string }
  | { type: 'tool_use'; id: string; name: string; input: unknown; caller: { type: 'direct' } }

const STOP_REASONS: Record<string, string> = {
  length: 'max_tokens',
  'tool-calls': 'tool_use',
  'content-filter': 'refusal',
}

class AnthropicWriter extends StreamWriter {
  private readonly id = `msg_${crypto.randomUUID().replaceAll('-', '')}`
  private readonly blocks: ContentBlock[] = []
  private readonly open = new Map<string, number>()
  private readonly calls = new Set<string>()
  private stopReason: string | undefined

  constructor(private readonly options: WriterOptions) {
    super()
  }

  protected begin(): void {
    this.send('message_start', { message: this.describe() })
  }

  protected end(): void {
    for (const id of this.open.keys()) this.close(id)
    this.send('message_delta', {
      delta: { container: null, stop_reason: this.stopReason ?? 'end_turn', stop_sequence: null },
      usage: {
        input_tokens: this.inputTokens,
        output_tokens: this.outputTokens,
        cache_creation_input_tokens: 0,
        cache_read_input_tokens: null,
        server_tool_use: null,
      },
    })
    this.send('message_stop')
  }

  whole(): object {
    return { ...this.describe(), content: this.blocks, stop_reason: this.stopReason ?? 'end_turn' }
  }

  private describe() {
    return {
      id: this.id,
      type: 'message',
      role: 'assistant',
      content: [] as ContentBlock[],
      container: null,
      model: this.options.model,
      stop_reason: null as string | null,
      stop_sequence: null,
      usage: {
        input_tokens: this.inputTokens,
        output_tokens: this.outputTokens,
        cache_creation: null,
        cache_creation_input_tokens: 0,
        cache_read_input_tokens: 0,
        inference_geo: null,
        server_tool_use: null,
        service_tier: null,
      },
    }
  }

  protected take(chunk: ChatChunk): void {
    switch (chunk.type) {
      case 'text-start':
        return void this.openText(chunk.id)
      case 'text-delta': {
        if (!chunk.delta) return
        const index = this.openText(chunk.id)
        const block = this.blocks[index] as ContentBlock & { type: 'text' }
        block.text += chunk.delta
        return this.send('content_block_delta', { index, delta: { type: 'text_delta', text: chunk.delta } })
      }
      case 'text-end':
        return this.close(`text:${chunk.id}`)
      case 'reasoning-start': {
        const data = findProof(chunk.providerMetadata, 'redactedData')
        if (data === undefined) return void this.openThinking(chunk.id)
        return void this.start(`thinking:${chunk.id}`, { type: 'redacted_thinking', data })
      }
      case 'reasoning-delta':
        return this.think(chunk.id, chunk.delta, findProof(chunk.providerMetadata, 'signature'))
      case 'reasoning-end':
        return this.close(`thinking:${chunk.id}`)
      case 'tool-input-available':
        return this.call(chunk.toolCallId, this.options.toClientToolName(chunk.toolName), chunk.input ?? {})
      case 'finish':
        this.stopReason ??= STOP_REASONS[chunk.finishReason ?? ''] ?? 'end_turn'
        return
      default:
    }
  }

  private think(id: string, thinking: string, signature: string | undefined): void {
    if (!thinking && !signature) return
    const index = this.openThinking(id)
    const block = this.blocks[index]!
    if (block.type !== 'thinking') return
    if (thinking) {
      block.thinking += thinking
      this.send('content_block_delta', { index, delta: { type: 'thinking_delta', thinking } })
    }
    if (signature) {
      block.signature = signature
      this.send('content_block_delta', { index, delta: { type: 'signature_delta', signature } })
    }
  }

  /** Clients run a call when its block is complete, so all of it comes at once. */
  private call(id: string, name: string, input: unknown): void {
    if (this.calls.has(id)) return
    this.calls.add(id)
    const caller = { type: 'direct' as const }
    const index = this.start(`call:${id}`, { type: 'tool_use', id, name, input: {}, caller })
    this.blocks[index] = { type: 'tool_use', id, name, input, caller }
    const delta = { type: 'input_json_delta', partial_json: JSON.stringify(input) }
    this.send('content_block_delta', { index, delta })
    this.close(`call:${id}`)
    this.stopReason = 'tool_use'
  }

  private openText = (id: string): number =>
    this.open.get(`text:${id}`) ?? this.start(`text:${id}`, { type: 'text', text: '', citations: null })

  private openThinking = (id: string): number =>
    this.open.get(`thinking:${id}`) ??
    this.start(`thinking:${id}`, { type: 'thinking', thinking: '', signature: '' })

  private start(id: string, block: ContentBlock): number {
    const index = this.blocks.push(block) - 1
    this.open.set(id, index)
    this.send('content_block_start', { index, content_block: block })
    return index
  }

  private close(id: string): void {
    const index = this.open.get(id)
    if (index === undefined) return
    this.open.delete(id)
    this.send('content_block_stop', { index })
  }

  private send(type: string, data: object = {}): void {
    this.emit({ type, ...data }, type)
  }
}

export const anthropic: Dialect<AnthropicRequest> = {
  schema: AnthropicRequestSchema,
  read,
  createWriter: (options) => new AnthropicWriter(options),
  errors: 'anthropic',
  formatError: (body) => formatEvent(body, 'error'),
}

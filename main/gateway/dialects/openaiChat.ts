import { z } from 'zod'

import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import type { FilePart, MessagePart } from '@shared/data/message'
import { parseJSON } from '@shared/utils/parseJson'

import { readEffort } from '../reasoning'
import { ToolNames } from '../toolNames'
import type { Dialect, ReadRequest, WriterOptions } from './dialect'
import {
  arrange,
  base64File,
  fileAt,
  messageOf,
  roleOf,
  textPart,
  toolCallPart,
  type ToolResult,
  toToolChoice,
  toToolResult,
  toToolSet,
} from './parts'
import { blockOf, jsonSchemaFields, optional, toJsonAnswer } from './schemas'
import { formatEvent, StreamWriter } from './StreamWriter'

/** OpenAI's Chat Completions, which most programs speak. */

// ---- requests ---------------------------------------------------------------------------------------------

const PartSchema = blockOf({
  text: z.object({ type: z.literal('text'), text: z.string() }),
  image_url: z.object({ type: z.literal('image_url'), image_url: z.object({ url: z.string() }) }),
  input_audio: z.object({
    type: z.literal('input_audio'),
    input_audio: z.object({ data: z.string(), format: z.string() }),
  }),
  file: z.object({
    type: z.literal('file'),
    file: z.object({ file_data: optional(z.string()), filename: optional(z.string()) }),
  }),
})
const ContentSchema = z.union([z.string(), z.array(PartSchema)])
type Content = z.infer<typeof ContentSchema>

const ChatRequestSchema = z.looseObject({
  model: z.string(),
  messages: z.array(
    z.object({
      role: z.string(),
      content: optional(ContentSchema),
      reasoning_content: optional(z.string()),
      tool_call_id: optional(z.string()),
      tool_calls: optional(
        z.array(
          z.object({
            id: z.string(),
            function: optional(z.object({ name: z.string(), arguments: z.string() })),
          }),
        ),
      ),
    }),
  ),
  tools: optional(
    z.array(
      z.looseObject({
        type: z.string(),
        function: optional(
          z.looseObject({
            name: z.string(),
            description: optional(z.string()),
            parameters: optional(z.record(z.string(), z.unknown())),
          }),
        ),
      }),
    ),
  ),
  stream: optional(z.boolean()),
  stream_options: optional(z.looseObject({ include_usage: optional(z.boolean()) })),
  max_completion_tokens: optional(z.number()),
  max_tokens: optional(z.number()),
  temperature: optional(z.number()),
  top_p: optional(z.number()),
  stop: optional(z.union([z.string(), z.array(z.string())])),
  reasoning_effort: optional(z.string()),
  tool_choice: optional(
    z.union([
      z.string(),
      z.looseObject({
        function: optional(z.looseObject({ name: z.string() })),
        allowed_tools: optional(z.looseObject({ mode: z.string() })),
      }),
    ]),
  ),
  response_format: optional(
    z.looseObject({ type: z.string(), json_schema: optional(z.looseObject(jsonSchemaFields)) }),
  ),
})
type ChatRequest = z.infer<typeof ChatRequestSchema>

function read(body: ChatRequest): ReadRequest {
  const tools = (body.tools ?? []).flatMap(({ function: tool }) => tool ?? [])
  const toolNames = new ToolNames(tools.map(({ name }) => name))
  return {
    messages: toUIMessages(body.messages, toolNames),
    toolNames,
    tools: toToolSet(
      tools.map(({ parameters: schema, ...tool }) => ({ ...tool, schema })),
      toolNames,
    ),
    toolChoice: toToolChoice(readToolChoice(body.tool_choice), toolNames),
    jsonAnswer: toJsonAnswer(body.response_format?.type, body.response_format?.json_schema),
    sampling: {
      maxOutputTokens: body.max_completion_tokens ?? body.max_tokens,
      temperature: body.temperature,
      topP: body.top_p,
      stopSequences: body.stop === undefined ? undefined : [body.stop].flat(),
    },
    resolveReasoning: () => ({ reasoningEffort: readEffort(body.reasoning_effort) }),
  }
}

function readToolChoice(choice: ChatRequest['tool_choice']) {
  if (typeof choice === 'string') return { mode: choice }
  return { mode: choice?.allowed_tools?.mode, name: choice?.function?.name }
}

function toUIMessages(messages: ChatRequest['messages'], names: ToolNames): ChatMessage[] {
  const results = new Map<string, ToolResult>()
  for (const { role, tool_call_id: id, content = '' } of messages) {
    if (role === 'tool' && id !== undefined) results.set(id, toToolResult(id, toLinesAndFiles(content)))
  }
  return arrange(
    messages.map(({ role, content = '', tool_call_id, tool_calls = [], reasoning_content: thought }) => {
      if (role === 'tool') return messageOf('user', results.get(tool_call_id ?? '')?.relocatedParts ?? [])
      const calls = tool_calls.flatMap(({ id, function: called }) => {
        if (!called) return []
        const input = parseJSON(called.arguments) ?? {}
        return toolCallPart({ id, name: called.name, input }, results.get(id), names)
      })
      const thoughts: MessagePart[] = thought ? [{ type: 'reasoning', text: thought }] : []
      const parts = toLinesAndFiles(content).flatMap((item) => {
        if (typeof item !== 'string') return item
        return item ? textPart(item) : []
      })
      return messageOf(roleOf(role), [...thoughts, ...parts, ...calls])
    }),
  )
}

function toLinesAndFiles(content: Content): (string | FilePart)[] {
  if (typeof content === 'string') return [content]
  return content.flatMap((part): string | FilePart | [] => {
    switch (part.type) {
      case 'text':
        return part.text
      case 'image_url':
        return fileAt(part.image_url.url, 'image/*')
      case 'input_audio':
        return base64File(`audio/${part.input_audio.format}`, part.input_audio.data)
      case 'file': {
        const { file_data: url, filename } = part.file
        return url ? fileAt(url, 'application/pdf', filename) : []
      }
      default:
        return []
    }
  })
}

// ---- answers ----------------------------------------------------------------------------------------------

interface ToolCall {
  id: string
  type: 'function'
  function: { name: string; arguments: string }
}

const FINISH_REASONS: Record<string, string> = {
  length: 'length',
  'tool-calls': 'tool_calls',
  'content-filter': 'content_filter',
}

class ChatCompletionsWriter extends StreamWriter {
  private readonly id = `chatcmpl-${crypto.randomUUID().replaceAll('-', '')}`
  private readonly created = Math.floor(Date.now() / 1000)
  private readonly calls: ToolCall[] = []
  private text = ''
  private thoughts = ''
  private finishReason: string | undefined

  constructor(
    private readonly options: WriterOptions,
    private readonly showsUsage: boolean,
  ) {
    super()
  }

  protected begin(): void {
    this.send({ role: 'assistant', content: '' })
  }

  protected take(chunk: ChatChunk): void {
    switch (chunk.type) {
      case 'text-delta':
        if (!chunk.delta) return
        this.text += chunk.delta
        return this.send({ content: chunk.delta })
      case 'reasoning-delta':
        if (!chunk.delta) return
        this.thoughts += chunk.delta
        // OpenAI keeps thoughts to itself; this is where other services show theirs.
        return this.send({ reasoning_content: chunk.delta })
      case 'tool-input-available':
        return this.call(chunk.toolCallId, this.options.toClientToolName(chunk.toolName), chunk.input ?? {})
      case 'finish':
        this.finishReason ??= FINISH_REASONS[chunk.finishReason ?? '']
        return
      default:
    }
  }

  protected end(): void {
    this.send({}, this.finishReason ?? 'stop')
    if (this.showsUsage) this.emit({ ...this.describe('.chunk'), choices: [], usage: this.usage })
    this.emit('[DONE]')
  }

  whole(): object {
    const message = {
      role: 'assistant',
      content: this.text || (this.calls.length > 0 ? null : ''),
      refusal: null,
      ...(this.thoughts && { reasoning_content: this.thoughts }),
      ...(this.calls.length > 0 && { tool_calls: this.calls }),
    }
    const choice = { index: 0, message, logprobs: null, finish_reason: this.finishReason ?? 'stop' }
    return { ...this.describe(), choices: [choice], usage: this.usage }
  }

  private call(id: string, name: string, input: unknown): void {
    if (this.calls.some((call) => call.id === id)) return
    const call: ToolCall = { id, type: 'function', function: { name, arguments: JSON.stringify(input) } }
    const index = this.calls.push(call) - 1
    this.finishReason = 'tool_calls'
    this.send({ tool_calls: [{ index, ...call }] })
  }

  private send(delta: object, finish_reason: string | null = null): void {
    const choices = [{ index: 0, delta, logprobs: null, finish_reason }]
    this.emit({ ...this.describe('.chunk'), choices, ...(this.showsUsage && { usage: null }) })
  }

  private describe(kind = '') {
    const { id, created, options } = this
    return { id, object: `chat.completion${kind}`, created, model: options.model }
  }

  private get usage() {
    const { inputTokens: prompt_tokens, outputTokens: completion_tokens } = this
    return { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens }
  }
}

export const openaiChat: Dialect<ChatRequest> = {
  schema: ChatRequestSchema,
  read,
  createWriter: (options, body) =>
    new ChatCompletionsWriter(options, body.stream_options?.include_usage === true),
  errors: 'openai',
  formatError: (body) => formatEvent(body),
}

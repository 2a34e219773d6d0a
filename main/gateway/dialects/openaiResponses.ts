import { z } from 'zod'

import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import type { FilePart } from '@shared/data/message'
import { parseJSON } from '@shared/utils/parseJson'

import { mimeTypeOf } from '../../core/mimeTypes'
import { RequestError } from '../errors'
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

/** OpenAI's Responses. */

// ---- requests ---------------------------------------------------------------------------------------------

const ContentSchema = blockOf({
  input_text: z.object({ type: z.literal('input_text'), text: z.string() }),
  output_text: z.object({ type: z.literal('output_text'), text: z.string() }),
  input_image: z.object({ type: z.literal('input_image'), image_url: optional(z.string()) }),
  input_file: z.object({
    type: z.literal('input_file'),
    file_data: optional(z.string()),
    file_url: optional(z.string()),
    filename: optional(z.string()),
  }),
})
type Content = z.infer<typeof ContentSchema>
const ContentsSchema = z.union([z.string(), z.array(ContentSchema)])

const items = {
  message: z.object({ type: z.literal('message'), role: z.string(), content: ContentsSchema }),
  function_call: z.object({
    type: z.literal('function_call'),
    call_id: z.string(),
    namespace: optional(z.string()),
    name: z.string(),
    arguments: z.string(),
  }),
  function_call_output: z.object({
    type: z.literal('function_call_output'),
    call_id: z.string(),
    output: ContentsSchema,
  }),
}
/** The type of a message may be left out. */
const ItemSchema = z.preprocess(
  (item) =>
    typeof item === 'object' && item !== null && 'role' in item ? { type: 'message', ...item } : item,
  blockOf(items),
)
type Item = z.infer<typeof ItemSchema>

const ToolSchema = z.looseObject({
  type: z.string(),
  name: optional(z.string()),
  description: optional(z.string()),
  parameters: optional(z.record(z.string(), z.unknown())),
})

const ResponsesRequestSchema = z.looseObject({
  model: z.string(),
  input: z.union([z.string(), z.array(ItemSchema)]),
  instructions: optional(z.string()),
  previous_response_id: optional(z.string()),
  tools: optional(z.array(ToolSchema.extend({ tools: optional(z.array(ToolSchema)) }))),
  stream: optional(z.boolean()),
  max_output_tokens: optional(z.number()),
  temperature: optional(z.number()),
  top_p: optional(z.number()),
  reasoning: optional(z.looseObject({ effort: optional(z.string()) })),
  tool_choice: optional(
    z.union([
      z.string(),
      z.looseObject({ type: z.string(), name: optional(z.string()), mode: optional(z.string()) }),
    ]),
  ),
  text: optional(
    z.looseObject({ format: optional(z.looseObject({ type: z.string(), ...jsonSchemaFields })) }),
  ),
})
type ResponsesRequest = z.infer<typeof ResponsesRequestSchema>

function read(body: ResponsesRequest): ReadRequest {
  if (body.previous_response_id !== undefined) {
    const message = 'previous_response_id: the gateway keeps no answers, so send the whole conversation'
    throw new RequestError('VALIDATION', message)
  }
  const tools = readFunctions(body).map((tool) => ({ ...tool, name: joinName(tool) }))
  const toolNames = new ToolNames(tools.map(({ name }) => name))
  return {
    messages: toUIMessages(body, toolNames),
    toolNames,
    tools: toToolSet(tools, toolNames),
    toolChoice: toToolChoice(readToolChoice(body.tool_choice), toolNames),
    jsonAnswer: toJsonAnswer(body.text?.format?.type, body.text?.format),
    sampling: {
      maxOutputTokens: body.max_output_tokens,
      temperature: body.temperature,
      topP: body.top_p,
    },
    resolveReasoning: () => ({ reasoningEffort: readEffort(body.reasoning?.effort) }),
  }
}

/** Codex puts tools into namespaces, those of an MCP server into one. Not every service knows such. */
interface FunctionName {
  namespace?: string
  name: string
}

const joinName = ({ namespace, name }: FunctionName): string => (namespace ? `${namespace}__${name}` : name)

/** Tools of other types are the service's own, such as its web search. */
const readFunctions = ({ tools = [] }: Pick<ResponsesRequest, 'tools'>, namespace?: string) =>
  tools.flatMap((tool): (FunctionName & { description?: string; schema?: Record<string, unknown> })[] => {
    const { type, name, description, parameters: schema } = tool
    if (type === 'namespace') return readFunctions(tool, name)
    return type === 'function' && name !== undefined ? [{ namespace, name, description, schema }] : []
  })

/** Others than functions are the service's own. */
function readToolChoice(choice: ResponsesRequest['tool_choice']) {
  if (typeof choice === 'string') return { mode: choice }
  return { mode: choice?.mode, name: choice?.type === 'function' ? choice.name : undefined }
}

function toUIMessages({ input, instructions }: ResponsesRequest, names: ToolNames): ChatMessage[] {
  const given: Item[] =
    typeof input === 'string' ? [{ type: 'message', role: 'user', content: input }] : input
  const results = new Map<string, ToolResult>()
  for (const item of given) {
    if (item.type === 'function_call_output') {
      results.set(item.call_id, functionOutputToConversion(item.call_id, item.output))
    }
  }
  const said: ChatMessage[] = []
  let isAnswering = false
  for (const item of given) {
    const message = toMessage(item, results, names)
    if (!message) continue
    // What a model said in one go comes item by item.
    if (isAnswering && message.role === 'assistant') said.at(-1)!.parts.push(...message.parts)
    else said.push(message)
    isAnswering = message.role === 'assistant'
  }
  return arrange(instructions ? [messageOf('system', [textPart(instructions)]), ...said] : said)
}

function toMessage(
  item: Item,
  results: ReadonlyMap<string, ToolResult>,
  names: ToolNames,
): ChatMessage | undefined {
  switch (item.type) {
    case 'message': {
      const content = typeof item.content === 'string' ? [item.content] : item.content.map(toLineOrFile)
      const parts = content.flatMap((part) => {
        if (typeof part !== 'string') return part ?? []
        return part ? textPart(part) : []
      })
      return messageOf(roleOf(item.role), parts)
    }
    case 'function_call': {
      const call = { id: item.call_id, name: joinName(item), input: parseJSON(item.arguments) ?? {} }
      return messageOf('assistant', [toolCallPart(call, results.get(call.id), names)])
    }
    case 'function_call_output':
      return messageOf('user', results.get(item.call_id)!.relocatedParts)
    default:
      return undefined
  }
}

function functionOutputToConversion(callId: string, output: z.infer<typeof ContentsSchema>): ToolResult {
  if (typeof output === 'string') return toToolResult(callId, [output])
  return toToolResult(
    callId,
    output.map(
      (item) =>
        toLineOrFile(item) ??
        `[unsupported ${item.type === 'other' ? item.name : item.type} tool output item omitted]`,
    ),
  )
}

function toLineOrFile(item: Content): string | FilePart | undefined {
  switch (item.type) {
    case 'input_text':
    case 'output_text':
      return item.text
    case 'input_image':
      return item.image_url ? fileAt(item.image_url, 'image/*') : undefined
    case 'input_file': {
      const { file_data: data, file_url: address, filename } = item
      const usual = mimeTypeOf(filename ?? address ?? '')
      if (address) return fileAt(address, usual, filename)
      if (!data) return undefined
      return data.startsWith('data:') ? fileAt(data, usual, filename) : base64File(usual, data, filename)
    }
    default:
      return undefined
  }
}

// ---- answers ----------------------------------------------------------------------------------------------

interface FunctionCall extends FunctionName {
  type: 'function_call'
  id: string
  call_id: string
  arguments: string
  status: 'in_progress' | 'completed'
}

/** The message stands at index 0 from the beginning to the end; calls take the places after it. */
class ResponsesWriter extends StreamWriter {
  private readonly id = crypto.randomUUID().replaceAll('-', '')
  private readonly itemId = `msg_${this.id}`
  private readonly createdAt = Math.floor(Date.now() / 1000)
  private readonly calls: FunctionCall[] = []
  private readonly functions: ReadonlyMap<string, FunctionName>
  private text = ''
  private sequence = 0

  constructor(
    private readonly options: WriterOptions,
    body: ResponsesRequest,
  ) {
    super()
    this.functions = new Map(readFunctions(body).map((tool) => [joinName(tool), tool]))
  }

  protected begin(): void {
    this.send('response.created', { response: this.describe('in_progress') })
    this.send('response.in_progress', { response: this.describe('in_progress') })
    this.send('response.output_item.added', { output_index: 0, item: this.describeMessage('in_progress') })
    this.send('response.content_part.added', { ...this.place, part: this.part })
  }

  protected take(chunk: ChatChunk): void {
    if (chunk.type === 'text-delta' && chunk.delta) {
      this.text += chunk.delta
      this.send('response.output_text.delta', { ...this.place, delta: chunk.delta, logprobs: [] })
    } else if (chunk.type === 'tool-input-available') {
      this.call(chunk.toolCallId, this.options.toClientToolName(chunk.toolName), chunk.input ?? {})
    }
  }

  protected end(): void {
    this.send('response.output_text.done', { ...this.place, text: this.text, logprobs: [] })
    this.send('response.content_part.done', { ...this.place, part: this.part })
    this.send('response.output_item.done', { output_index: 0, item: this.describeMessage('completed') })
    this.send('response.completed', { response: this.whole() })
  }

  whole(): object {
    return { ...this.describe('completed'), output: [this.describeMessage('completed'), ...this.calls] }
  }

  private call(callId: string, joinedName: string, input: unknown): void {
    if (this.calls.some(({ call_id }) => call_id === callId)) return
    const text = JSON.stringify(input)
    const { namespace, name } = this.functions.get(joinedName) ?? { name: joinedName }
    const call: FunctionCall = {
      type: 'function_call',
      id: `fc_${callId}`,
      call_id: callId,
      ...(namespace && { namespace }),
      name,
      arguments: text,
      status: 'completed',
    }
    const output_index = this.calls.push(call)
    const place = { item_id: call.id, output_index }
    this.send('response.output_item.added', {
      output_index,
      item: { ...call, arguments: '', status: 'in_progress' },
    })
    this.send('response.function_call_arguments.delta', { ...place, delta: text })
    this.send('response.function_call_arguments.done', { ...place, name, arguments: text })
    this.send('response.output_item.done', { output_index, item: call })
  }

  private get place() {
    return { item_id: this.itemId, output_index: 0, content_index: 0 }
  }

  private get part() {
    return { type: 'output_text', text: this.text, annotations: [] }
  }

  private describeMessage(status: 'in_progress' | 'completed') {
    const content = status === 'completed' ? [this.part] : []
    return { type: 'message', id: this.itemId, status, role: 'assistant', content }
  }

  private describe(status: 'in_progress' | 'completed') {
    const { inputTokens: input_tokens, outputTokens: output_tokens } = this
    return {
      id: `resp_${this.id}`,
      object: 'response',
      created_at: this.createdAt,
      status,
      model: this.options.model,
      output: [],
      usage: { input_tokens, output_tokens, total_tokens: input_tokens + output_tokens },
    }
  }

  private send(type: string, data: object): void {
    this.emit({ type, ...data, sequence_number: this.sequence }, type)
    this.sequence += 1
  }
}

export const openaiResponses: Dialect<ResponsesRequest> = {
  schema: ResponsesRequestSchema,
  read,
  createWriter: (options, body) => new ResponsesWriter(options, body),
  errors: 'openai',
  formatError: (body) => {
    const { code, message } = (body as { error: { code: string; message: string } }).error
    return formatEvent({ type: 'error', code, message }, 'error')
  },
}

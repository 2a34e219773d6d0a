import type {
  LanguageModelV4,
  LanguageModelV4CallOptions,
  LanguageModelV4Content,
  LanguageModelV4FinishReason,
  LanguageModelV4GenerateResult,
  LanguageModelV4StreamPart,
  LanguageModelV4StreamResult,
  LanguageModelV4Usage,
  SharedV4Warning,
} from '@ai-sdk/provider'
import {
  combineHeaders,
  convertAsyncIteratorToReadableStream,
  createJsonErrorResponseHandler,
  createJsonLinesResponseHandler,
  createJsonResponseHandler,
  generateId,
  postJsonToApi,
} from '@ai-sdk/provider-utils'
import { z } from 'zod'

import type { Connection } from './createOllama'
import { toOllamaMessages } from './messages'

export class OllamaLanguageModel implements LanguageModelV4 {
  readonly specificationVersion = 'v4'
  readonly provider = 'ollama.chat'
  /** Pictures by address are fetched before the call: Ollama takes bytes only. */
  readonly supportedUrls = {}

  constructor(
    readonly modelId: string,
    private readonly connection: Connection,
  ) {}

  async doGenerate(options: LanguageModelV4CallOptions): Promise<LanguageModelV4GenerateResult> {
    const { body, warnings } = toRequest(this.modelId, options)
    const { value, responseHeaders, rawValue } = await this.post(
      { ...body, stream: false },
      options,
      createJsonResponseHandler(ChunkSchema),
    )
    const { thinking, content: text, tool_calls = [] } = value.message
    const content: LanguageModelV4Content[] = []
    if (thinking) content.push({ type: 'reasoning', text: thinking })
    if (text) content.push({ type: 'text', text })
    content.push(...(tool_calls ?? []).map(toToolCall))
    return {
      content,
      finishReason: toFinishReason(value.done_reason, !!tool_calls?.length),
      usage: toUsage(value),
      warnings,
      request: { body },
      response: { modelId: value.model, headers: responseHeaders, body: rawValue },
    }
  }

  async doStream(options: LanguageModelV4CallOptions): Promise<LanguageModelV4StreamResult> {
    const { body, warnings } = toRequest(this.modelId, options)
    const { value: lines, responseHeaders } = await this.post(
      { ...body, stream: true },
      options,
      createJsonLinesResponseHandler(z.union([ErrorSchema, ChunkSchema])),
    )
    return {
      stream: convertAsyncIteratorToReadableStream(toParts(lines, warnings)),
      request: { body },
      response: { headers: responseHeaders },
    }
  }

  private post<T>(
    body: object,
    { headers, abortSignal }: LanguageModelV4CallOptions,
    successfulResponseHandler: Parameters<typeof postJsonToApi<T>>[0]['successfulResponseHandler'],
  ) {
    return postJsonToApi({
      url: `${this.connection.baseURL}/chat`,
      headers: combineHeaders(this.connection.headers, headers),
      body,
      successfulResponseHandler,
      failedResponseHandler,
      abortSignal,
      fetch: this.connection.fetch,
    })
  }
}

// ---- the request ----------------------------------------------------------------------------------------

function toRequest(model: string, options: LanguageModelV4CallOptions) {
  const warnings: SharedV4Warning[] = []
  const { tools = [], toolChoice, responseFormat, providerOptions } = options
  if (toolChoice?.type === 'required' || toolChoice?.type === 'tool')
    warnings.push({ type: 'unsupported', feature: 'toolChoice' })

  const functions = tools.flatMap((tool) => {
    if (tool.type === 'function') {
      const { name, description, inputSchema: parameters } = tool
      return [{ type: 'function', function: { name, description, parameters } }]
    }
    warnings.push({ type: 'unsupported', feature: `provider-defined tool ${tool.id}` })
    return []
  })

  // What isn't a field of the request itself is an option of the model, such as num_ctx.
  const { think, keep_alive, options: modelOptions, ...others } = providerOptions?.['ollama'] ?? {}
  const body = {
    model,
    messages: toOllamaMessages(options.prompt),
    think,
    keep_alive,
    ...(functions.length && toolChoice?.type !== 'none' && { tools: functions }),
    ...(responseFormat?.type === 'json' && { format: responseFormat.schema ?? 'json' }),
    options: {
      temperature: options.temperature,
      top_p: options.topP,
      top_k: options.topK,
      num_predict: options.maxOutputTokens,
      stop: options.stopSequences,
      seed: options.seed,
      presence_penalty: options.presencePenalty,
      frequency_penalty: options.frequencyPenalty,
      ...others,
      ...(modelOptions as object | undefined),
    },
  }
  return { body, warnings }
}

// ---- the answer -----------------------------------------------------------------------------------------

const ToolCallSchema = z.object({
  function: z.object({ name: z.string(), arguments: z.record(z.string(), z.unknown()).nullish() }),
})

const ChunkSchema = z.object({
  model: z.string().optional(),
  message: z.object({
    content: z.string().nullish(),
    thinking: z.string().nullish(),
    tool_calls: z.array(ToolCallSchema).nullish(),
  }),
  done: z.boolean().optional(),
  done_reason: z.string().nullish(),
  prompt_eval_count: z.number().nullish(),
  eval_count: z.number().nullish(),
})
type Chunk = z.infer<typeof ChunkSchema>

const ErrorSchema = z.object({ error: z.string() })

export const failedResponseHandler = createJsonErrorResponseHandler({
  errorSchema: ErrorSchema,
  errorToMessage: ({ error }) => error,
})

async function* toParts(
  lines: AsyncIterable<Chunk | z.infer<typeof ErrorSchema>>,
  warnings: SharedV4Warning[],
): AsyncGenerator<LanguageModelV4StreamPart> {
  yield { type: 'stream-start', warnings }
  let open: { kind: 'text' | 'reasoning'; id: string } | undefined
  let hasToolCalls = false
  let usage = toUsage({})
  // The last line says why the answer ended. Without it the connection broke off.
  let finishReason: LanguageModelV4FinishReason = { unified: 'interrupted', raw: undefined }

  for await (const line of lines) {
    if ('error' in line) {
      finishReason = { unified: 'error', raw: undefined }
      yield { type: 'error', error: new Error(line.error) }
      break
    }
    const { thinking, content, tool_calls } = line.message
    const deltas = [
      ['reasoning', thinking],
      ['text', content],
    ] as const
    for (const [kind, delta] of deltas) {
      if (!delta) continue
      if (open?.kind !== kind) {
        if (open) yield { type: `${open.kind}-end`, id: open.id }
        open = { kind, id: generateId() }
        yield { type: `${kind}-start`, id: open.id }
      }
      yield { type: `${kind}-delta`, id: open.id, delta }
    }
    for (const call of tool_calls ?? []) {
      hasToolCalls = true
      const toolCall = toToolCall(call)
      const { toolCallId: id, toolName, input } = toolCall
      yield { type: 'tool-input-start', id, toolName }
      yield { type: 'tool-input-delta', id, delta: input }
      yield { type: 'tool-input-end', id }
      yield toolCall
    }
    if (line.done) {
      finishReason = toFinishReason(line.done_reason, hasToolCalls)
      usage = toUsage(line)
    }
  }
  if (open) yield { type: `${open.kind}-end`, id: open.id }
  yield { type: 'finish', finishReason, usage }
}

const toToolCall = ({ function: { name, arguments: input } }: z.infer<typeof ToolCallSchema>) => ({
  type: 'tool-call' as const,
  toolCallId: generateId(),
  toolName: name,
  input: JSON.stringify(input ?? {}),
})

function toFinishReason(raw: string | null | undefined, hasToolCalls: boolean): LanguageModelV4FinishReason {
  const unified = raw === 'length' ? 'length' : hasToolCalls ? 'tool-calls' : 'stop'
  return { unified, raw: raw ?? undefined }
}

const toUsage = (chunk: Pick<Chunk, 'prompt_eval_count' | 'eval_count'>): LanguageModelV4Usage => ({
  inputTokens: {
    total: chunk.prompt_eval_count ?? undefined,
    noCache: undefined,
    cacheRead: undefined,
    cacheWrite: undefined,
  },
  outputTokens: { total: chunk.eval_count ?? undefined, text: undefined, reasoning: undefined },
})

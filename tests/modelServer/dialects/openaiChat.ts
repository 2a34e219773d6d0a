import { z } from 'zod'

import type { Content, Usage } from '../answer.ts'
import {
  bad,
  bearer,
  check,
  type Dialect,
  event,
  halves,
  newId,
  seconds,
  textOf,
  type ThoughtsIn,
} from '../dialect.ts'

const FINISH = {
  stop: 'stop',
  length: 'length',
  'content-filter': 'content_filter',
  'tool-calls': 'tool_calls',
}

export const openaiChat: Dialect = {
  address: /\/chat\/completions$/,
  key: (request) => bearer(request) ?? request.headers['api-key'],
  streamType: 'text/event-stream; charset=utf-8',

  read({ body, path }) {
    const request = check(RequestSchema, body)
    const deployment = /\/deployments\/([^/]+)\//.exec(path)?.[1]
    const model = request.model ?? deployment
    if (!model) throw bad('you must provide a model parameter')
    checkToolAnswers(request.messages)
    if (/^(?:o\d|gpt-[5-9](?!.*chat))/.test(model)) refuseForThinking(request)
    return {
      model,
      isStreamed: request.stream === true,
      wantsUsage: (request.stream_options?.include_usage ?? request.usage?.include) === true,
      prompt: textOf(request.messages.at(-1)!.content),
      isToolAnswer: request.messages.at(-1)!.role === 'tool',
      tools: request.tools?.flatMap((tool) => (tool.type === 'function' ? tool.function.name : [])) ?? [],
    }
  },

  whole({ reasoning, text, toolCalls, sources, finish, usage }, { model, thoughtsIn }) {
    const thoughts = reasoning.length ? thought(reasoning.join(''), thoughtsIn) : {}
    return {
      id: newId('chatcmpl-'),
      object: 'chat.completion',
      created: seconds(),
      model,
      ...found(sources),
      choices: [
        {
          index: 0,
          message: {
            role: 'assistant',
            ...thoughts,
            content: joined(thoughts.content, text.join('')) || null,
            ...(toolCalls.length && {
              tool_calls: toolCalls.map(({ id, name, input }) => ({
                id,
                type: 'function',
                function: { name, arguments: JSON.stringify(input) },
              })),
            }),
          },
          finish_reason: FINISH[finish],
        },
      ],
      usage: toWireUsage(usage),
    }
  },

  *stream({ reasoning, text, toolCalls, sources, finish, usage }, { model, wantsUsage, thoughtsIn }) {
    const common = { id: newId('chatcmpl-'), object: 'chat.completion.chunk', created: seconds(), model }
    const chunk = (delta: object, finish_reason: string | null = null) =>
      event({ ...common, ...found(sources), choices: [{ index: 0, delta, finish_reason }] })

    yield { data: chunk({ role: 'assistant', content: '' }) }
    const thoughts =
      thoughtsIn === 'tags' && reasoning.length ? ['<think>', ...reasoning, '</think>'] : reasoning
    for (const piece of thoughts)
      yield {
        data: chunk(thoughtsIn === 'tags' ? { content: piece } : thought(piece, thoughtsIn)),
        isPiece: true,
      }
    for (const content of text) yield { data: chunk({ content }), isPiece: true }
    for (const [index, { id, name, input }] of toolCalls.entries()) {
      const tool = (call: object) => chunk({ tool_calls: [{ index, ...call }] })
      yield { data: tool({ id, type: 'function', function: { name, arguments: '' } }) }
      // At the limit of an answer the arguments end where they are.
      const text = typeof input === 'string' ? input : JSON.stringify(input)
      for (const part of halves(text).slice(0, finish === 'length' ? 1 : undefined))
        yield { data: tool({ function: { arguments: part } }), isPiece: true }
    }
    yield { data: chunk({}, FINISH[finish]) }
    if (wantsUsage) yield { data: event({ ...common, choices: [], usage: toWireUsage(usage) }) }
    yield { data: event('[DONE]') }
  },

  error: (refusal, message) => ({
    error: {
      message,
      type:
        refusal.status >= 500
          ? 'server_error'
          : refusal.status === 429
            ? 'rate_limit_error'
            : 'invalid_request_error',
      param: null,
      code: refusal.status === 401 ? 'invalid_api_key' : null,
    },
  }),
  errorFrame: (message) => event({ error: { message, type: 'server_error', param: null, code: null } }),
}

const found = (sources: Content['sources']) =>
  sources && { citations: sources.map(({ url }) => url), search_results: sources }

interface Thought {
  content?: string | object[]
}

function thought(text: string, thoughtsIn: ThoughtsIn = 'reasoning_content'): Thought {
  if (thoughtsIn === 'tags') return { content: `<think>${text}</think>` }
  if (thoughtsIn === 'parts') return { content: [{ type: 'thinking', thinking: [{ type: 'text', text }] }] }
  if (thoughtsIn !== 'reasoning_details') return { [thoughtsIn]: text } as Thought
  const format = 'google-gemini-v1'
  const proof = { type: 'reasoning.encrypted', data: newId('signed-'), format }
  return { reasoning: text, reasoning_details: [{ type: 'reasoning.text', text, format }, proof] } as Thought
}

const joined = (thoughts: Thought['content'] = '', text: string) =>
  typeof thoughts === 'string' ? thoughts + text : [...thoughts, { type: 'text', text }]

const toWireUsage = (usage: Usage) => ({
  prompt_tokens: usage.inputTokens,
  completion_tokens: usage.outputTokens,
  total_tokens: usage.inputTokens + usage.outputTokens,
  prompt_tokens_details: { cached_tokens: usage.cachedTokens },
  completion_tokens_details: { reasoning_tokens: usage.reasoningTokens },
  ...(usage.cost !== undefined && { cost: usage.cost }),
})

const ContentSchema = z.union([
  z.string(),
  z
    .array(
      z.discriminatedUnion('type', [
        z.looseObject({ type: z.literal('text'), text: z.string() }),
        z.looseObject({ type: z.literal('image_url'), image_url: z.looseObject({ url: z.string().min(1) }) }),
        z.looseObject({ type: z.literal('input_audio'), input_audio: z.looseObject({ data: z.string() }) }),
        z.looseObject({ type: z.literal('file'), file: z.looseObject({}) }),
      ]),
    )
    .min(1),
])

const MessageSchema = z.discriminatedUnion('role', [
  z.looseObject({ role: z.enum(['system', 'developer', 'user']), content: ContentSchema }),
  z.looseObject({
    role: z.literal('assistant'),
    content: ContentSchema.nullish(),
    tool_calls: z
      .array(
        z.looseObject({
          id: z.string().min(1),
          type: z.literal('function'),
          function: z.looseObject({ name: z.string(), arguments: z.string() }),
        }),
      )
      .min(1)
      .optional(),
  }),
  z.looseObject({ role: z.literal('tool'), tool_call_id: z.string(), content: ContentSchema }),
])

export const ToolNameSchema = z.string().regex(/^[a-zA-Z0-9_-]{1,64}$/)

const RequestSchema = z.looseObject({
  model: z.string().min(1).optional(),
  messages: z.array(MessageSchema).min(1),
  stream: z.boolean().nullish(),
  stream_options: z.looseObject({ include_usage: z.boolean().optional() }).nullish(),
  usage: z.looseObject({ include: z.boolean().optional() }).optional(),
  temperature: z.number().min(0).max(2).nullish(),
  top_p: z.number().min(0).max(1).nullish(),
  max_tokens: z.number().int().min(1).nullish(),
  tools: z
    .array(
      z.discriminatedUnion('type', [
        z.looseObject({
          type: z.literal('function'),
          function: z.looseObject({ name: ToolNameSchema, parameters: z.looseObject({}).optional() }),
        }),
        // Zhipu's own search.
        z.looseObject({ type: z.literal('web_search'), web_search: z.looseObject({ enable: z.boolean() }) }),
      ]),
    )
    .min(1)
    .optional(),
})

function refuseForThinking({ max_tokens: limit, temperature }: z.infer<typeof RequestSchema>): void {
  const refused = (name: string, advice: string) =>
    bad(`Unsupported parameter: '${name}' is not supported with this model. ${advice}`)
  if (limit != null) throw refused('max_tokens', "Use 'max_completion_tokens' instead.")
  if (temperature != null && temperature !== 1)
    throw refused('temperature', 'Only the default (1) is supported.')
}

function checkToolAnswers(messages: z.infer<typeof MessageSchema>[]): void {
  let open = new Set<string>()
  for (const message of messages) {
    if (message.role === 'tool') {
      if (!open.delete(message.tool_call_id))
        throw bad("messages with role 'tool' must be a response to a preceeding message with 'tool_calls'.")
      continue
    }
    refuseOpenCalls(open)
    open = new Set(message.role === 'assistant' ? message.tool_calls?.map(({ id }) => id) : [])
  }
  refuseOpenCalls(open)
}

function refuseOpenCalls(open: Set<string>): void {
  if (!open.size) return
  throw bad(
    "An assistant message with 'tool_calls' must be followed by tool messages responding to each " +
      `'tool_call_id'. The following tool_call_ids did not have response messages: ${[...open].join(', ')}`,
  )
}

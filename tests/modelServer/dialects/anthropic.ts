import { createHash } from 'node:crypto'

import { z } from 'zod'

import type { Content } from '../answer.ts'
import { bad, type Call, check, type Dialect, event, halves, newId, textOf, without } from '../dialect.ts'

const STOP = { stop: 'end_turn', length: 'max_tokens', 'content-filter': 'refusal', 'tool-calls': 'tool_use' }
const ERRORS: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
}

export const anthropic: Dialect = {
  address: /\/messages$/,
  key: ({ headers }) => headers['x-api-key'] ?? /^Bearer\s+(.+)$/i.exec(headers['authorization'] ?? '')?.[1],
  streamType: 'text/event-stream; charset=utf-8',

  read({ body, headers }) {
    if (!headers['anthropic-version']) throw bad('anthropic-version: header is required')
    const request = check(RequestSchema, body)
    checkToolAnswers(request.messages)
    checkThinking(request)
    checkKeptThoughts(request)
    const { content } = request.messages.at(-1)!
    return {
      model: request.model,
      isStreamed: request.stream === true,
      prompt: textOf(content),
      isToolAnswer: Array.isArray(content) && content.some(({ type }) => type === 'tool_result'),
      tools: request.tools?.flatMap((tool) => (tool.input_schema ? [tool.name] : [])) ?? [],
      canSearch: request.tools?.some(({ type }) => String(type).startsWith('web_search_')) ?? false,
      signature: signatureAt(request, request.messages.length),
    }
  },

  whole: (content, call) => ({
    ...message(call.model),
    content: toBlocks(content, call).map(({ whole }) => whole),
    stop_reason: STOP[content.finish],
    usage: { ...inputUsage(content), output_tokens: content.usage.outputTokens },
  }),

  *stream(content, call) {
    const send = (type: string, data: object = {}) => event({ type, ...data }, type)
    yield {
      data: send('message_start', {
        message: { ...message(call.model), usage: { ...inputUsage(content), output_tokens: 1 } },
      }),
    }
    yield { data: send('ping') }
    for (const [index, { start, deltas, end }] of toBlocks(content, call).entries()) {
      yield { data: send('content_block_start', { index, content_block: start }) }
      for (const delta of deltas) yield { data: send('content_block_delta', { index, delta }), isPiece: true }
      if (end) yield { data: send('content_block_delta', { index, delta: end }) }
      yield { data: send('content_block_stop', { index }) }
    }
    yield {
      data: send('message_delta', {
        delta: { stop_reason: STOP[content.finish], stop_sequence: null },
        usage: { output_tokens: content.usage.outputTokens },
      }),
    }
    yield { data: send('message_stop') }
  },

  error: ({ status }, message) => ({
    type: 'error',
    error: { type: ERRORS[status] ?? 'api_error', message },
  }),
  errorFrame: (message) => event({ type: 'error', error: { type: 'overloaded_error', message } }, 'error'),
}

const message = (model: string) => ({
  id: newId('msg_'),
  type: 'message',
  role: 'assistant',
  model,
  content: [],
  stop_reason: null,
  stop_sequence: null,
})

const inputUsage = ({ usage }: Content) => ({
  input_tokens: usage.inputTokens - usage.cachedTokens,
  cache_read_input_tokens: usage.cachedTokens,
  cache_creation_input_tokens: 0,
})

interface Block {
  whole: object
  start: object
  deltas: object[]
  end?: object
}

/** Under a thought stands what the model had been told until then. */
export function signatureAt(
  request: { system?: unknown; tools?: unknown; messages: unknown[] },
  index: number,
) {
  const { system, tools, messages } = request
  const told = JSON.stringify([system, tools, messages.slice(0, index)], (name, value: unknown) =>
    name === 'cache_control' ? undefined : value,
  )
  return createHash('sha256').update(told).digest('base64')
}

function toBlocks({ reasoning, sources, text, toolCalls }: Content, { signature }: Call): Block[] {
  const blocks: Block[] = []
  if (reasoning.length) {
    blocks.push({
      whole: { type: 'thinking', thinking: reasoning.join(''), signature },
      start: { type: 'thinking', thinking: '', signature: '' },
      deltas: reasoning.map((thinking) => ({ type: 'thinking_delta', thinking })),
      end: { type: 'signature_delta', signature },
    })
  }
  if (sources) {
    const id = newId('srvtoolu_')
    blocks.push(toCall({ type: 'server_tool_use', id, name: 'web_search', input: { query: 'it' } }))
    const content = sources.map((source) => ({
      type: 'web_search_result',
      ...source,
      encrypted_content: 'abc',
      page_age: null,
    }))
    const result = { type: 'web_search_tool_result', tool_use_id: id, content }
    blocks.push({ whole: result, start: result, deltas: [] })
  }
  if (text.length)
    blocks.push({
      whole: { type: 'text', text: text.join('') },
      start: { type: 'text', text: '' },
      deltas: text.map((piece) => ({ type: 'text_delta', text: piece })),
    })
  blocks.push(...toolCalls.map((call) => toCall({ type: 'tool_use', ...call })))
  return blocks
}

const toCall = (call: { type: string; id: string; name: string; input: unknown }): Block => ({
  whole: call,
  start: { ...call, input: {} },
  deltas: halves(JSON.stringify(call.input)).map((partial_json) => ({
    type: 'input_json_delta',
    partial_json,
  })),
})

const TextSchema = z.looseObject({
  type: z.literal('text'),
  text: z.string().regex(/\S/, 'text content blocks must contain non-whitespace text'),
})

const MessageSchema = z.looseObject({
  role: z.enum(['user', 'assistant']),
  content: z.union([
    z.string().min(1),
    z
      .array(
        z.union([
          TextSchema,
          z.looseObject({
            type: z.literal('tool_use'),
            id: z.string(),
            name: z.string(),
            input: z.looseObject({}),
          }),
          z.looseObject({ type: z.literal('tool_result'), tool_use_id: z.string() }),
          z.looseObject({ type: z.literal('thinking'), thinking: z.string(), signature: z.string().min(1) }),
          z.looseObject({
            type: z
              .string()
              .regex(/^(?!text$|tool_use$|tool_result$|thinking$)/, 'misses a field of its type'),
          }),
        ]),
      )
      .min(1),
  ]),
})

const RequestSchema = z.looseObject({
  model: z.string().min(1),
  max_tokens: z.number().int().min(1),
  messages: z.array(MessageSchema).min(1),
  system: z.union([z.string(), z.array(TextSchema)]).optional(),
  stream: z.boolean().optional(),
  temperature: z.number().min(0).max(1).optional(),
  top_p: z.number().min(0).max(1).optional(),
  thinking: z
    .looseObject({ type: z.string().optional(), budget_tokens: z.number().int().min(1024).optional() })
    .optional(),
  tools: z
    .array(
      z.looseObject({
        name: z.string().regex(/^[a-zA-Z0-9_-]{1,128}$/),
        input_schema: z.looseObject({ type: z.literal('object') }).optional(),
      }),
    )
    .optional(),
})

function checkThinking({ thinking, max_tokens, temperature }: z.infer<typeof RequestSchema>): void {
  if (thinking?.type !== 'enabled') return
  if (thinking.budget_tokens === undefined) throw bad('thinking.enabled.budget_tokens: Field required')
  if (thinking.budget_tokens >= max_tokens)
    throw bad('`max_tokens` must be greater than `thinking.budget_tokens`.')
  if (temperature !== undefined && temperature !== 1)
    throw bad('`temperature` may only be set to 1 when thinking is enabled.')
}

/** Between a call and what follows on its result, the model wants its own thoughts back. */
function checkKeptThoughts({ thinking, messages }: z.infer<typeof RequestSchema>): void {
  const typesAt = (index: number) => {
    const content = messages.at(index)?.content
    return Array.isArray(content) ? content.map(({ type }) => type) : []
  }
  if (thinking?.type !== 'enabled' || !typesAt(-1).includes('tool_result')) return
  const [first = 'text'] = typesAt(-2)
  if (first !== 'thinking' && first !== 'redacted_thinking')
    throw bad(
      `messages.${messages.length - 2}.content.0.type: Expected \`thinking\` or \`redacted_thinking\`, but found \`${first}\`.`,
    )
}

/** A call is answered in the very next message, or the request is refused. */
function checkToolAnswers(messages: z.infer<typeof MessageSchema>[]): void {
  const idsOf = (index: number, type: string, field: string) => {
    const content = messages[index]?.content
    const blocks: Record<string, unknown>[] = Array.isArray(content) ? content : []
    return blocks.filter((block) => block['type'] === type).map((block) => String(block[field]))
  }
  for (const index of messages.keys()) {
    const open = without(idsOf(index, 'tool_use', 'id'), idsOf(index + 1, 'tool_result', 'tool_use_id'))
    if (open.length)
      throw bad(
        `messages.${index}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${open.join(', ')}`,
      )
    const loose = without(idsOf(index, 'tool_result', 'tool_use_id'), idsOf(index - 1, 'tool_use', 'id'))
    if (loose.length)
      throw bad(
        `messages.${index}: unexpected \`tool_use_id\` found in \`tool_result\` blocks: ${loose.join(', ')}`,
      )
  }
}

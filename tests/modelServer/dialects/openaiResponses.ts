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
  type WireRequest,
  without,
} from '../dialect.ts'
import { openaiChat, ToolNameSchema } from './openaiChat.ts'

export const openaiResponses: Dialect = {
  address: /\/responses$/,
  key: (request) => bearer(request) ?? request.headers['api-key'],
  streamType: 'text/event-stream; charset=utf-8',

  read({ body, path, headers }) {
    const request = check(RequestSchema, body)
    if (path.includes('/codex/')) checkForCodex(request)
    const input =
      typeof request.input === 'string' ? [{ role: 'user' as const, content: request.input }] : request.input
    checkToolAnswers(input)
    checkThoughts(input)
    const last = input.at(-1)!
    return {
      model: request.model,
      isStreamed: request.stream === true,
      prompt: textOf(last['content'] ?? last['output']),
      isToolAnswer: last['type'] === 'function_call_output',
      tools: request.tools?.flatMap((tool) => (tool.type === 'function' ? [String(tool['name'])] : [])) ?? [],
      canSearch: request.tools?.some(({ type }) => type === 'web_search') ?? false,
      ...(request.include?.includes('reasoning.encrypted_content') && { signature: sealFor(headers) }),
    }
  },

  whole: (content, { model, signature }) => response(model, content, toItems(content, signature)),

  *stream(content, { model, signature }) {
    let sequence_number = -1
    const send = (type: string, data: object) =>
      event({ type, sequence_number: (sequence_number += 1), ...data }, type)
    const started = response(model, undefined, [])
    yield { data: send('response.created', { response: started }) }
    yield { data: send('response.in_progress', { response: started }) }

    const items = toItems(content, signature)
    for (const [output_index, item] of items.entries()) {
      const place = { output_index, item_id: item.id }
      switch (item.type) {
        case 'reasoning': {
          const part = { ...place, summary_index: 0 }
          yield { data: send('response.output_item.added', { output_index, item: { ...item, summary: [] } }) }
          yield {
            data: send('response.reasoning_summary_part.added', {
              ...part,
              part: { type: 'summary_text', text: '' },
            }),
          }
          for (const delta of content.reasoning)
            yield { data: send('response.reasoning_summary_text.delta', { ...part, delta }), isPiece: true }
          yield { data: send('response.reasoning_summary_part.done', { ...part, part: item.summary[0] }) }
          break
        }
        case 'message': {
          const part = { ...place, content_index: 0 }
          const empty = { type: 'output_text', text: '', annotations: [] }
          yield { data: send('response.output_item.added', { output_index, item: { ...item, content: [] } }) }
          yield { data: send('response.content_part.added', { ...part, part: empty }) }
          for (const delta of content.text)
            yield { data: send('response.output_text.delta', { ...part, delta }), isPiece: true }
          for (const [annotation_index, annotation] of item.content[0]!.annotations.entries())
            yield {
              data: send('response.output_text.annotation.added', { ...part, annotation_index, annotation }),
            }
          yield { data: send('response.output_text.done', { ...part, text: item.content[0]!.text }) }
          yield { data: send('response.content_part.done', { ...part, part: item.content[0] }) }
          break
        }
        case 'function_call':
          yield {
            data: send('response.output_item.added', { output_index, item: { ...item, arguments: '' } }),
          }
          for (const delta of halves(item.arguments))
            yield { data: send('response.function_call_arguments.delta', { ...place, delta }), isPiece: true }
          yield {
            data: send('response.function_call_arguments.done', { ...place, arguments: item.arguments }),
          }
      }
      yield { data: send('response.output_item.done', { output_index, item }) }
    }
    const end = INCOMPLETE[content.finish] ? 'response.incomplete' : 'response.completed'
    yield { data: send(end, { response: response(model, content, items) }) }
  },

  error: openaiChat.error,
  errorFrame: (message) =>
    event({ type: 'error', sequence_number: 99_999, code: 'server_error', message, param: null }, 'error'),
}

const INCOMPLETE: Partial<Record<Content['finish'], string>> = {
  length: 'max_output_tokens',
  'content-filter': 'content_filter',
}

function response(model: string, content: Content | undefined, output: unknown[]) {
  const reason = content && INCOMPLETE[content.finish]
  return {
    id: newId('resp_'),
    object: 'response',
    created_at: seconds(),
    status: content ? (reason ? 'incomplete' : 'completed') : 'in_progress',
    model,
    error: null,
    instructions: null,
    max_output_tokens: null,
    metadata: {},
    parallel_tool_calls: true,
    previous_response_id: null,
    temperature: 1,
    tool_choice: 'auto',
    tools: [],
    top_p: 1,
    truncation: 'disabled',
    user: null,
    incomplete_details: reason ? { reason } : null,
    output,
    usage: content ? toWireUsage(content.usage) : null,
  }
}

type Item =
  | {
      type: 'reasoning'
      id: string
      status: 'completed'
      summary: { type: 'summary_text'; text: string }[]
      encrypted_content?: string
    }
  | {
      type: 'message'
      id: string
      status: 'completed'
      role: 'assistant'
      content: { type: 'output_text'; text: string; annotations: object[] }[]
    }
  | {
      type: 'function_call'
      id: string
      call_id: string
      name: string
      arguments: string
      status: 'completed'
    }

const toCitation = (source: object) => ({ type: 'url_citation', ...source, start_index: 0, end_index: 1 })

const toItems = (
  { reasoning, sources = [], text, toolCalls }: Content,
  encrypted_content: string | undefined,
): Item[] => [
  ...(reasoning.length
    ? [
        {
          type: 'reasoning' as const,
          id: newId('rs_'),
          status: 'completed' as const,
          summary: [{ type: 'summary_text' as const, text: reasoning.join('') }],
          ...(encrypted_content && { encrypted_content }),
        },
      ]
    : []),
  ...(text.length
    ? [
        {
          type: 'message' as const,
          id: newId('msg_'),
          status: 'completed' as const,
          role: 'assistant' as const,
          content: [
            { type: 'output_text' as const, text: text.join(''), annotations: sources.map(toCitation) },
          ],
        },
      ]
    : []),
  ...toolCalls.map(({ id, name, input }) => ({
    type: 'function_call' as const,
    id: newId('fc_'),
    call_id: id,
    name,
    arguments: JSON.stringify(input),
    status: 'completed' as const,
  })),
]

const toWireUsage = (usage: Usage) => ({
  input_tokens: usage.inputTokens,
  input_tokens_details: { cached_tokens: usage.cachedTokens },
  output_tokens: usage.outputTokens,
  output_tokens_details: { reasoning_tokens: usage.reasoningTokens },
  total_tokens: usage.inputTokens + usage.outputTokens,
})

const ItemSchema = z
  .looseObject({
    type: z.string().optional(),
    role: z.enum(['system', 'developer', 'user', 'assistant']).optional(),
  })
  .refine((item) => item.type !== undefined || item.role !== undefined, 'needs a type or a role')

const RequestSchema = z.looseObject({
  model: z.string().min(1),
  input: z.union([z.string().min(1), z.array(ItemSchema).min(1)]),
  instructions: z.string().nullish(),
  store: z.boolean().nullish(),
  include: z.array(z.string()).nullish(),
  stream: z.boolean().nullish(),
  temperature: z.number().min(0).max(2).nullish(),
  max_output_tokens: z.number().int().min(16).nullish(),
  tools: z
    .array(
      z
        .looseObject({ type: z.string() })
        .refine(
          (tool) => tool.type !== 'function' || ToolNameSchema.safeParse(tool['name']).success,
          "a function needs a name that matches '^[a-zA-Z0-9_-]+$'",
        ),
    )
    .optional(),
})

/** The same API behind the sign-in of ChatGPT. */
function checkForCodex({ instructions, stream, store, input }: z.infer<typeof RequestSchema>): void {
  if (!instructions) throw bad('Instructions are required')
  if (!stream) throw bad('Stream must be set to true')
  if (store !== false) throw bad('Store must be set to false')
  if (typeof input === 'string') throw bad('Input must be a list')
}

/** Under the thoughts of an answer: only the account whose it is can read them. */
export const sealFor = ({ authorization = '' }: WireRequest['headers']): string =>
  Buffer.from(`thoughts for ${authorization}`).toString('base64')

/** Thoughts come back whole, and before what was said on them. */
function checkThoughts(input: Record<string, unknown>[]): void {
  for (const [index, { type, id, encrypted_content: thoughts }] of input.entries()) {
    if (type !== 'reasoning') continue
    if (!thoughts)
      throw bad(
        `Item with id '${String(id)}' not found. Items are not persisted when \`store\` is set to false.`,
      )
    const next = input[index + 1]
    if (next?.['role'] !== 'assistant' && !/^reasoning$|_call$/.test(String(next?.['type'])))
      throw bad(`Item '${String(id)}' of type 'reasoning' was provided without its required following item.`)
  }
}

function checkToolAnswers(input: Record<string, unknown>[]): void {
  const idsOf = (type: string) =>
    input.filter((item) => item['type'] === type).map((item) => String(item['call_id']))
  const calls = idsOf('function_call')
  const outputs = idsOf('function_call_output')
  for (const id of without(calls, outputs)) throw bad(`No tool output found for function call ${id}.`)
  for (const id of without(outputs, calls))
    throw bad(`No tool call found for function call output with call_id ${id}.`)
}

import { z } from 'zod'

import type { Content } from '../answer.ts'
import { bad, bearer, check, type Dialect, textOf } from '../dialect.ts'

export const ollama: Dialect = {
  address: /\/api\/chat$/,
  key: bearer,
  streamType: 'application/x-ndjson',

  read({ body }) {
    const request = check(RequestSchema, body)
    if (typeof request.think === 'string' && !request.model.startsWith('gpt-oss'))
      throw bad(`think value "${request.think}" is not supported for this model`)
    return {
      model: request.model,
      isStreamed: request.stream !== false,
      prompt: textOf(request.messages.at(-1)?.content),
      isToolAnswer: request.messages.at(-1)?.role === 'tool',
      tools: request.tools?.map((tool) => tool.function.name) ?? [],
    }
  },

  whole: (content, { model }) =>
    last(model, content, {
      content: content.text.join(''),
      ...(content.reasoning.length && { thinking: content.reasoning.join('') }),
      ...(content.toolCalls.length && { tool_calls: toCalls(content) }),
    }),

  *stream(content, { model }) {
    const send = (message: object) =>
      line({ model, created_at: now(), message: { role: 'assistant', content: '', ...message }, done: false })
    for (const thinking of content.reasoning) yield { data: send({ thinking }), isPiece: true }
    for (const text of content.text) yield { data: send({ content: text }), isPiece: true }
    for (const call of toCalls(content)) yield { data: send({ tool_calls: [call] }), isPiece: true }
    yield { data: line(last(model, content, { content: '' })) }
  },

  error: (_refusal, message) => ({ error: message }),
  errorFrame: (message) => line({ error: message }),
}

const line = (data: unknown) => `${JSON.stringify(data)}\n`
const now = () => new Date().toISOString()

const last = (model: string, { finish, usage }: Content, message: object) => ({
  model,
  created_at: now(),
  message: { role: 'assistant', ...message },
  done: true,
  done_reason: finish === 'length' ? 'length' : 'stop',
  total_duration: 1_000_000,
  prompt_eval_count: usage.inputTokens,
  eval_count: usage.outputTokens,
})

/** Ollama gives the input as an object and no ids. */
const toCalls = ({ toolCalls }: Content) =>
  toolCalls.map(({ name, input }) => ({ function: { name, arguments: input } }))

const RequestSchema = z.looseObject({
  model: z.string().min(1, 'model is required'),
  think: z.union([z.boolean(), z.string()]).optional(),
  messages: z.array(
    z.looseObject({
      role: z.enum(['system', 'user', 'assistant', 'tool']),
      content: z.string().optional(),
      images: z.array(z.base64()).optional(),
      tool_calls: z
        .array(z.looseObject({ function: z.looseObject({ name: z.string(), arguments: z.looseObject({}) }) }))
        .optional(),
    }),
  ),
  stream: z.boolean().optional(),
  options: z
    .looseObject({ temperature: z.number().optional(), num_predict: z.number().int().optional() })
    .optional(),
  tools: z
    .array(z.looseObject({ type: z.literal('function'), function: z.looseObject({ name: z.string() }) }))
    .optional(),
})

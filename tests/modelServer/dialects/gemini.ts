import { z } from 'zod'

import type { Content } from '../answer.ts'
import { bad, check, type Dialect, event, newId, textOf } from '../dialect.ts'

const FINISH = { stop: 'STOP', length: 'MAX_TOKENS', 'content-filter': 'SAFETY', 'tool-calls': 'STOP' }
const STATUS: Record<number, string> = {
  400: 'INVALID_ARGUMENT',
  401: 'UNAUTHENTICATED',
  403: 'PERMISSION_DENIED',
  404: 'NOT_FOUND',
  429: 'RESOURCE_EXHAUSTED',
  503: 'UNAVAILABLE',
}

export const gemini: Dialect = {
  address: /\/models\/[^/]+:(?:generateContent|streamGenerateContent)$/,
  key: ({ headers, query }) => headers['x-goog-api-key'] ?? query['key'],
  streamType: 'text/event-stream',

  read({ path, query, body }) {
    const request = check(RequestSchema, body)
    const [, model, method] = /\/models\/([^/]+):(\w+)$/.exec(path)!
    const isStreamed = method === 'streamGenerateContent'
    if (isStreamed && query['alt'] !== 'sse') throw bad('this server streams with alt=sse only')
    checkTurns(request.contents)
    return {
      model: decodeURIComponent(model!),
      isStreamed,
      prompt: textOf(request.contents.at(-1)!.parts),
      isToolAnswer: request.contents.at(-1)!.parts.some((part) => part.functionResponse),
      tools: request.tools?.flatMap((tool) => tool.functionDeclarations?.map(({ name }) => name) ?? []) ?? [],
      canSearch: request.tools?.some((tool) => tool['googleSearch']) ?? false,
    }
  },

  whole: (content, { model }) =>
    chunk(model, content, [
      ...(content.reasoning.length ? [{ text: content.reasoning.join(''), thought: true }] : []),
      ...(content.text.length ? [{ text: content.text.join('') }] : []),
      ...toCalls(content),
    ]),

  *stream(content, { model }) {
    const parts = [
      ...content.reasoning.map((text) => ({ text, thought: true })),
      ...content.text.map((text) => ({ text })),
      ...toCalls(content),
    ]
    for (const part of parts) yield { data: event(chunk(model, undefined, [part])), isPiece: true }
    yield { data: event(chunk(model, content, [{ text: '' }])) }
  },

  error: ({ status }, message) => ({
    error: { code: status, message, status: STATUS[status] ?? 'INTERNAL' },
  }),
  errorFrame: (message) => event({ error: { code: 503, message, status: 'UNAVAILABLE' } }),
}

/** The last chunk, which has the whole content, tells why the answer ended and what it took. */
const chunk = (modelVersion: string, content: Content | undefined, parts: object[]) => ({
  candidates: [
    {
      content: { role: 'model', parts },
      index: 0,
      ...(content && { finishReason: FINISH[content.finish] }),
      ...(content?.sources && {
        groundingMetadata: {
          groundingChunks: content.sources.map(({ url: uri, title }) => ({ web: { uri, title } })),
        },
      }),
    },
  ],
  ...(content && {
    usageMetadata: {
      promptTokenCount: content.usage.inputTokens,
      candidatesTokenCount: content.usage.outputTokens - content.usage.reasoningTokens,
      thoughtsTokenCount: content.usage.reasoningTokens,
      cachedContentTokenCount: content.usage.cachedTokens,
      totalTokenCount: content.usage.inputTokens + content.usage.outputTokens,
    },
  }),
  modelVersion,
  responseId: newId('response-'),
})

const toCalls = ({ toolCalls }: Content) =>
  toolCalls.map(({ id, name, input }) => ({ functionCall: { id, name, args: input } }))

const PartSchema = z
  .looseObject({
    text: z.string().optional(),
    functionCall: z.looseObject({ name: z.string() }).optional(),
    functionResponse: z.looseObject({ name: z.string(), response: z.looseObject({}) }).optional(),
    inlineData: z.looseObject({ mimeType: z.string(), data: z.string() }).optional(),
    fileData: z.looseObject({ fileUri: z.string() }).optional(),
  })
  .refine(
    (part) =>
      [part.text, part.functionCall, part.functionResponse, part.inlineData, part.fileData].some(Boolean) ||
      part.text !== undefined,
    'required oneof field data must have one initialized field',
  )

const TurnSchema = z.looseObject({
  role: z.enum(['user', 'model'], 'Please use a valid role: user, model.').optional(),
  parts: z.array(PartSchema).min(1, 'must include at least one parts field'),
})

const RequestSchema = z.looseObject({
  contents: z.array(TurnSchema).min(1, 'contents is not specified'),
  systemInstruction: z.looseObject({ parts: z.array(PartSchema) }).optional(),
  tools: z
    .array(
      z.looseObject({
        functionDeclarations: z
          .array(z.looseObject({ name: z.string().regex(/^[a-zA-Z_][\w.:-]{0,63}$/) }))
          .optional(),
      }),
    )
    .optional(),
})

function checkTurns(contents: z.infer<typeof TurnSchema>[]): void {
  for (const [index, { parts }] of contents.entries()) {
    const calls = parts.filter((part) => part.functionCall).length
    const answers = contents[index + 1]?.parts.filter((part) => part.functionResponse).length ?? 0
    if (calls !== answers)
      throw bad(
        'Please ensure that the number of function response parts is equal to the number of function call parts ' +
          'of the function call turn.',
      )
  }
}

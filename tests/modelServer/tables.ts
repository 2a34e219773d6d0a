import { z } from 'zod'

import { check, newId, seconds, type WireRequest } from './dialect.ts'
import { embed, rank } from './vectors.ts'

/** What isn't a conversation: model lists, embeddings, reranking. */
export const findTable = ({ method, path }: WireRequest & { method: string }): Table | undefined =>
  TABLES.find(([verb, address]) => verb === method && address.test(path))?.[2]

type Table = (request: WireRequest, models: readonly string[]) => unknown

/** Names that the application knows, so that it offers tools, pictures and reasoning with them. */
export const MODELS = [
  'gpt-4o',
  'gpt-5',
  'claude-sonnet-4-5',
  'gemini-2.5-pro',
  'deepseek-reasoner',
  'text-embedding-3-small',
  'bge-reranker-v2-m3',
]

const TABLES: [string, RegExp, Table][] = [
  ['GET', /\/v1beta\/models$/, (_request, models) => ({ models: models.map(toGeminiModel) })],
  [
    'GET',
    /\/models$/,
    ({ headers }, models) =>
      headers['anthropic-version']
        ? { data: models.map((id) => ({ type: 'model', id, display_name: id })), has_more: false }
        : {
            object: 'list',
            data: models.map((id) => ({ id, object: 'model', created: seconds(), owned_by: 'stand-in' })),
          },
  ],
  ['GET', /\/api\/tags$/, (_request, models) => ({ models: models.map((name) => ({ name, model: name })) })],

  [
    'POST',
    /\/embeddings$/,
    ({ body }) => {
      const { model, input, dimensions } = check(OpenAIEmbeddingSchema, body)
      const data = [input]
        .flat()
        .map((text, index) => ({ object: 'embedding', index, embedding: embed(text, dimensions) }))
      return { object: 'list', model, data, usage: { prompt_tokens: data.length, total_tokens: data.length } }
    },
  ],
  [
    'POST',
    /:embedContent$/,
    ({ body }) => ({ embedding: toGeminiVector(check(GeminiEmbeddingSchema, body)) }),
  ],
  [
    'POST',
    /:batchEmbedContents$/,
    ({ body }) => ({
      embeddings: check(
        z.looseObject({ requests: z.array(GeminiEmbeddingSchema).min(1) }),
        body,
      ).requests.map(toGeminiVector),
    }),
  ],
  [
    'POST',
    /\/api\/embed$/,
    ({ body }) => {
      const { model, input, dimensions } = check(OpenAIEmbeddingSchema, body)
      return {
        model,
        embeddings: [input].flat().map((text) => embed(text, dimensions)),
        prompt_eval_count: 1,
      }
    },
  ],

  [
    'POST',
    /\/rerank$/,
    ({ body }) => {
      const { query, documents, top_n, top_k } = check(RerankSchema, body)
      const ranking = rank(query, documents).slice(0, top_n ?? top_k)
      // Voyage has words of its own for both.
      return { id: newId('rerank-'), [top_k ? 'data' : 'results']: ranking }
    },
  ],
]

const toGeminiModel = (id: string) => ({
  name: `models/${id}`,
  displayName: id,
  supportedGenerationMethods: [id.includes('embedding') ? 'embedContent' : 'generateContent'],
})

const OpenAIEmbeddingSchema = z.looseObject({
  model: z.string().min(1),
  input: z.union([z.string().min(1), z.array(z.string().min(1)).min(1)]),
  dimensions: z.number().int().positive().optional(),
})

const GeminiEmbeddingSchema = z.looseObject({
  content: z.looseObject({ parts: z.array(z.looseObject({ text: z.string() })).min(1) }),
  outputDimensionality: z.number().int().positive().optional(),
})
const toGeminiVector = ({ content, outputDimensionality }: z.infer<typeof GeminiEmbeddingSchema>) => ({
  values: embed(content.parts.map(({ text }) => text).join(' '), outputDimensionality),
})

const RerankSchema = z.looseObject({
  model: z.string().min(1),
  query: z.string().min(1),
  documents: z.array(z.string()).min(1),
  top_n: z.number().int().positive().optional(),
  top_k: z.number().int().positive().optional(),
})

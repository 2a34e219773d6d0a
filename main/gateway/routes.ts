import type { Context } from 'hono'
import { z } from 'zod'

import { stripGeminiGatewayModelSuffix } from '@shared/ai/gatewayModelId'

import { PROGRAM_VERSION } from '../core/program'
import { knowledgeBaseService } from '../data/knowledge/KnowledgeBaseService'
import { anthropic } from './dialects/anthropic'
import type { Dialect } from './dialects/dialect'
import { gemini } from './dialects/gemini'
import { openaiChat } from './dialects/openaiChat'
import { openaiResponses } from './dialects/openaiResponses'
import { malformed, RequestError } from './errors'
import { KnowledgeSearchSchema, searchKnowledgeBases } from './knowledgeSearch'
import { getModels } from './models'
import { type AgentTurn, processMessage } from './processMessage'
import { estimateGeminiTokens, estimateTokenCount, hasMediaParts } from './tokenCount'

export type GatewayContext = Context<{ Variables: { agentTurn?: AgentTurn } }>

/** What clients may ask of the gateway. The documentation page shows the same lists. */
export interface GatewayRoute {
  method: 'get' | 'post'
  /** As OpenAPI writes it. */
  path: string
  /** The router's pattern where it can't be made of the path. */
  pattern?: string
  tag: 'openai' | 'anthropic' | 'gemini' | 'zentri'
  /** Its description stands under "apiGateway.docs.operations." and this name. */
  slot: string
  summary: string
  body?: z.ZodType
  /** A request to begin with. */
  example?: object
  query?: z.ZodObject
  answer(c: GatewayContext): Response | Promise<Response>
}

export const DOCS_PATH = '/api-docs'

const ENDPOINTS = {
  health: 'GET /health',
  docs: `GET ${DOCS_PATH}`,
  docs_json: `GET ${DOCS_PATH}/json`,
  chat_completions: 'POST /v1/chat/completions',
  messages: 'POST /v1/messages',
  generate_content: 'POST /v1beta/models/{model}:generateContent',
  knowledge_bases: 'GET /v1/knowledge-bases',
  knowledge_search: 'POST /v1/knowledge-bases/search',
}

/** These answer without a key. */
export const openRoutes: readonly GatewayRoute[] = [
  {
    method: 'get',
    path: '/',
    tag: 'zentri',
    slot: 'info',
    summary: 'API Info',
    answer: (c) => c.json({ name: 'Vorelith API', version: '1.0.0', endpoints: ENDPOINTS }),
  },
  {
    method: 'get',
    path: '/health',
    tag: 'zentri',
    slot: 'health',
    summary: 'Health',
    answer: (c) => c.json({ status: 'ok', timestamp: new Date().toISOString(), version: PROGRAM_VERSION }),
  },
]

const MODEL = 'openai:gpt-5'
const MESSAGES = [{ role: 'user', content: 'Hello' }]

const PagingSchema = z.object({
  offset: z.coerce.number().int().min(0).optional(),
  limit: z.coerce.number().int().min(0).optional(),
})

/** All of these want a key. */
export const guardedRoutes: readonly GatewayRoute[] = [
  {
    method: 'get',
    path: '/v1/models',
    tag: 'openai',
    slot: 'list_models',
    summary: 'List models',
    query: PagingSchema,
    answer: (c) => c.json(getModels(check(PagingSchema, c.req.query()))),
  },
  {
    ...modelRoute(openaiChat, '/v1/chat/completions', { model: MODEL, messages: MESSAGES }),
    tag: 'openai',
    slot: 'chat_completions',
    summary: 'Chat completions',
  },
  {
    ...modelRoute(openaiResponses, '/v1/responses', { model: MODEL, input: 'Hello' }),
    tag: 'openai',
    slot: 'responses',
    summary: 'Responses',
  },
  {
    ...modelRoute(anthropic, '/v1/messages', { model: MODEL, max_tokens: 1000, messages: MESSAGES }),
    tag: 'anthropic',
    slot: 'messages',
    summary: 'Messages',
  },
  {
    method: 'post',
    path: '/v1/messages/count_tokens',
    tag: 'anthropic',
    slot: 'count_tokens',
    summary: 'Count tokens',
    body: anthropic.schema,
    example: { model: MODEL, messages: MESSAGES },
    answer: async (c) => c.json({ input_tokens: estimateTokenCount(await readBody(c, anthropic.schema)) }),
  },
  {
    method: 'post',
    path: '/v1beta/models/{model}:generateContent',
    pattern: '/v1beta/models/*',
    tag: 'gemini',
    slot: 'generate_content',
    summary: 'Generate content',
    body: gemini.schema,
    example: { contents: [{ role: 'user', parts: [{ text: 'Hello' }] }] },
    answer: answerGemini,
  },
  {
    method: 'get',
    path: '/v1/knowledge-bases',
    tag: 'zentri',
    slot: 'list_knowledge_bases',
    summary: 'List knowledge bases',
    answer: (c) => c.json(knowledgeBaseService.list({ page: 1, limit: 1000 })),
  },
  {
    method: 'get',
    path: '/v1/knowledge-bases/{id}',
    tag: 'zentri',
    slot: 'get_knowledge_base',
    summary: 'Get a knowledge base',
    answer: (c) => c.json(knowledgeBaseService.getById(c.req.param('id')!)),
  },
  {
    method: 'post',
    path: '/v1/knowledge-bases/search',
    tag: 'zentri',
    slot: 'search_knowledge_bases',
    summary: 'Search knowledge bases',
    body: KnowledgeSearchSchema,
    example: { query: 'How long is the notice period?', document_count: 5 },
    answer: async (c) => c.json(await searchKnowledgeBases(await readBody(c, KnowledgeSearchSchema, 422))),
  },
]

function modelRoute<Body extends { model: string; stream?: boolean }>(
  dialect: Dialect<Body>,
  path: string,
  example: object,
): Pick<GatewayRoute, 'method' | 'path' | 'body' | 'example' | 'answer'> {
  const answer = async (c: GatewayContext) => {
    const body = await readBody(c, dialect.schema)
    return answerMessage(c, dialect, body, body.model, body.stream)
  }
  return { method: 'post', path, body: dialect.schema, example, answer }
}

const answerMessage = <Body>(
  c: GatewayContext,
  dialect: Dialect<Body>,
  body: Body,
  modelString: string,
  streaming = false,
): Promise<Response> =>
  processMessage({
    body,
    dialect,
    modelString,
    streaming,
    signal: c.req.raw.signal,
    agentTurn: c.get('agentTurn'),
  })

/** Model and method stand in the path, with a colon between them; names of models have colons and slashes, too. */
async function answerGemini(c: GatewayContext): Promise<Response> {
  const [, encoded = ''] = /\/v1beta\/models\/(.*)$/.exec(new URL(c.req.url).pathname) ?? []
  const place = decodeURIComponent(encoded)
  const colon = place.lastIndexOf(':')
  const [model, method] = [place.slice(0, Math.max(colon, 0)), place.slice(colon + 1)]
  if (!model || !method) {
    throw new RequestError('VALIDATION', 'Invalid model path. Expected "models/{model}:{method}".')
  }
  const body = await readBody(c, gemini.schema)
  if (method === 'countTokens') {
    if (!hasMediaParts(body)) return c.json({ totalTokens: estimateGeminiTokens(body) })
    throw new RequestError('VALIDATION', 'countTokens does not support inlineData/fileData parts.')
  }
  if (method !== 'generateContent' && method !== 'streamGenerateContent') {
    throw new RequestError('VALIDATION', `Unsupported method: "${method}".`)
  }
  const isStreamed = method === 'streamGenerateContent'
  return answerMessage(c, gemini, body, stripGeminiGatewayModelSuffix(model), isStreamed)
}

/** Whatever type it claims to have: programs that send JSON by hand often name none. */
async function readBody<Body>(c: GatewayContext, schema: z.ZodType<Body>, refusal?: number): Promise<Body> {
  let body: unknown
  try {
    body = await c.req.json()
  } catch (error) {
    if (error instanceof SyntaxError) throw malformed()
    throw error
  }
  return check(schema, body, refusal)
}

function check<Value>(schema: z.ZodType<Value>, value: unknown, status?: number): Value {
  const result = schema.safeParse(value)
  if (result.success) return result.data
  throw new RequestError('VALIDATION', explain(result.error.issues[0]!).join(': '), status)
}

/** Where the mistake is, and what it is. Of several forms that a value may have, the one that was nearly met counts. */
function explain({ path, message, ...issue }: z.core.$ZodIssue): string[] {
  const forms = issue.code === 'invalid_union' ? issue.errors.map((errors) => errors[0]!) : []
  const [inner] = forms.toSorted((one, other) => other.path.length - one.path.length)
  if (inner) return explain({ ...inner, path: [...path, ...inner.path] })
  return [path.join('.'), message].filter(Boolean)
}

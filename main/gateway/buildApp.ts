import { OpenAPIHono } from '@hono/zod-openapi'
import type { Context } from 'hono'
import { bodyLimit } from 'hono/body-limit'
import { cors } from 'hono/cors'
import type { ContentfulStatusCode } from 'hono/utils/http-status'
import type { z } from 'zod'

import { loggerService } from '../core/logger'
import { anthropic } from './dialects/anthropic'
import type { Dialect } from './dialects/dialect'
import { answerError, dialectForPath, malformed, notFound, RequestError } from './errors'
import { type AgentTurn, processMessage } from './processMessage'
import { estimateTokenCount } from './tokenCount'

const logger = loggerService.withContext('ApiGateway')

/** Pictures travel as text within requests. */
const MAX_BODY_BYTES = 64 * 1024 * 1024

type Variables = { agentTurn?: AgentTurn }
type GatewayContext = Context<{ Variables: Variables }>

export interface AppOptions {
  /** Throws when a request may not pass. Says what is known of an agent that asks. */
  authorize(path: string, header: (name: string) => string | undefined): AgentTurn | undefined
}

/** All that the gateway answers, wherever it listens. */
export function buildApp({ authorize }: AppOptions) {
  const app = new OpenAPIHono<{ Variables: Variables }>()
  app.use(async (c, next) => {
    const start = performance.now()
    await next()
    c.header('x-request-id', crypto.randomUUID())
    const { method, path } = c.req
    const durationMs = Math.round(performance.now() - start)
    logger.info('API request completed', { method, path, statusCode: c.res.status, durationMs })
  })
  app.use(cors({ origin: (origin) => origin, allowMethods: ['GET', 'POST', 'PUT', 'DELETE', 'OPTIONS'] }))
  app.notFound((c) => answerFailure(c, notFound()))
  app.onError((error, c) => answerFailure(c, error))

  for (const path of ['/v1/*', '/v1beta/*']) {
    app.use(path, async (c, next) => {
      c.set(
        'agentTurn',
        authorize(c.req.path, (name) => c.req.header(name)),
      )
      await next()
    })
    app.use(path, bodyLimit({ maxSize: MAX_BODY_BYTES, onError: () => refuseSize() }))
  }

  app.post('/v1/messages', async (c) => {
    const body = await readBody(c, anthropic.schema)
    return answer(c, anthropic, body, body.model, body.stream)
  })
  app.post('/v1/messages/count_tokens', async (c) => {
    return c.json({ input_tokens: estimateTokenCount(await readBody(c, anthropic.schema)) })
  })
  return app
}

const answer = <Body>(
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

/** Whatever type it claims to have: programs that send JSON by hand often name none. */
async function readBody<Body>(c: GatewayContext, schema: z.ZodType<Body>): Promise<Body> {
  let body: unknown
  try {
    body = await c.req.json()
  } catch (error) {
    if (error instanceof SyntaxError) throw malformed()
    throw error
  }
  const result = schema.safeParse(body)
  if (result.success) return result.data
  const { path, message } = result.error.issues[0]!
  throw new RequestError('VALIDATION', [path.join('.'), message].filter(Boolean).join(': '))
}

function refuseSize(): never {
  const limit = MAX_BODY_BYTES / 1024 / 1024
  throw new RequestError('REFUSED', `The request is larger than ${limit} MB`, 413)
}

function answerFailure(c: GatewayContext, error: unknown): Response {
  const { status, body } = answerError(error, dialectForPath(c.req.path))
  return c.json(body, status as ContentfulStatusCode)
}

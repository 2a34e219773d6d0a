import { Hono } from 'hono'
import { bodyLimit } from 'hono/body-limit'
import { cors } from 'hono/cors'
import type { ContentfulStatusCode, StatusCode } from 'hono/utils/http-status'

import { loggerService } from '../core/logger'
import { docs } from './docs'
import { answerError, dialectForPath, notFound, RequestError } from './errors'
import type { AgentTurn } from './processMessage'
import { type GatewayContext, type GatewayRoute, guardedRoutes, openRoutes } from './routes'

const logger = loggerService.withContext('ApiGateway')

/** Pictures travel as text within requests. */
const MAX_BODY_BYTES = 64 * 1024 * 1024

/** For the log alone: nobody reads the answer. */
const CLIENT_GONE = 499 as StatusCode

export interface AppOptions {
  /** Throws when a request may not pass. Says what is known of an agent that asks. */
  authorize(path: string, header: (name: string) => string | undefined): AgentTurn | undefined
}

/** All that the gateway answers, wherever it listens. */
export function buildApp({ authorize }: AppOptions) {
  const app = new Hono<{ Variables: { agentTurn?: AgentTurn } }>()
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

  const mount = ({ method, path, pattern = path.replaceAll(/{(\w+)}/g, ':$1'), answer }: GatewayRoute) =>
    app.on(method, pattern, answer)
  openRoutes.forEach(mount)
  app.route('/', docs)
  // Whatever is added later stands behind these as well, unless it is named above.
  app.use(async (c, next) => {
    c.set(
      'agentTurn',
      authorize(c.req.path, (name) => c.req.header(name)),
    )
    await next()
  })
  const limitBody = bodyLimit({ maxSize: MAX_BODY_BYTES, onError: refuseSize })
  // Whatever is looked at here is read in a slower way afterwards.
  app.use((c, next) => (saysThatItFits(c) ? next() : limitBody(c, next)))
  guardedRoutes.forEach(mount)
  return app
}

const saysThatItFits = ({ req }: GatewayContext): boolean =>
  req.header('transfer-encoding') === undefined && Number(req.header('content-length')) <= MAX_BODY_BYTES

function refuseSize(): never {
  const limit = MAX_BODY_BYTES / 1024 / 1024
  throw new RequestError('REFUSED', `The request is larger than ${limit} MB`, 413)
}

function answerFailure(c: GatewayContext, error: unknown): Response {
  // The client has gone, and whatever fails now fails because of it.
  if (c.req.raw.signal.aborted) return c.body(null, CLIENT_GONE)
  const { status, body } = answerError(error, dialectForPath(c.req.path))
  // Some programs would ask for minutes with a key that is refused.
  if ([401, 402, 403].includes(status)) c.header('x-should-retry', 'false')
  return c.json(body, status as ContentfulStatusCode)
}

import type { HttpMethod } from '@shared/data/api/define'
import { toDataApiError } from '@shared/data/api/errors'
import type { DataRequest, DataResponse } from '@shared/data/api/transport'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('DataApi:MiddlewareEngine')

/** Lives as long as its request. */
export interface ApiRequestContext {
  request: DataRequest
  response: DataResponse
  path: string
  method: HttpMethod
  /** For what one middleware wants to tell another. */
  data: Map<string, unknown>
}

/** Runs before the handler, which it stops by setting `error` on the response. */
export interface Middleware {
  name: string
  /** Lower ones run first; default 50. */
  priority?: number
  execute(request: DataRequest, response: DataResponse, next: () => Promise<void>): Promise<void>
}

export class MiddlewareEngine {
  private middlewares: Middleware[] = []

  constructor() {
    for (const middleware of [errorHandler, requestLogger, responseFormatter]) this.use(middleware)
  }

  use(middleware: Middleware): void {
    const after = this.middlewares.findIndex((other) => priorityOf(other) > priorityOf(middleware))
    this.middlewares.splice(after === -1 ? this.middlewares.length : after, 0, middleware)
  }

  async executeMiddlewares(context: ApiRequestContext, names = this.getMiddlewares()): Promise<void> {
    const run = async (index: number): Promise<void> => {
      const name = names[index]
      if (name === undefined) return
      const middleware = this.getMiddleware(name)
      if (middleware) return middleware.execute(context.request, context.response, () => run(index + 1))
      logger.warn(`Middleware not found: ${name}`)
      return run(index + 1)
    }
    await run(0)
  }

  /** The names, in the order in which they run. */
  getMiddlewares(): string[] {
    return this.middlewares.map((middleware) => middleware.name)
  }

  getMiddleware(name: string): Middleware | undefined {
    return this.middlewares.find((middleware) => middleware.name === name)
  }

  removeMiddleware(name: string): void {
    this.middlewares = this.middlewares.filter((middleware) => middleware.name !== name)
    logger.debug(`Removed middleware: ${name}`)
  }

  clear(): void {
    this.middlewares = []
    logger.debug('Cleared all middlewares')
  }
}

const priorityOf = (middleware: Middleware): number => middleware.priority ?? 50

const errorHandler: Middleware = {
  name: 'error-handler',
  priority: 0,
  async execute(request, response, next) {
    try {
      await next()
    } catch (error) {
      const what = `${request.method} ${request.path}`
      logger.error(`Request error: ${what}`, error)
      const failure = toDataApiError(error, what)
      response.error = failure.toJSON()
      response.status = failure.status
    }
  },
}

/** Never with query or body: they carry keys, tokens and what people write. */
const requestLogger: Middleware = {
  name: 'request-logger',
  priority: 10,
  async execute({ id, method, path }, response, next) {
    logger.debug(`Incoming request: ${method} ${path}`, { id })
    await next()
    logger.debug(`Request completed: ${method} ${path}`, { id, status: response.status })
  },
}

const responseFormatter: Middleware = {
  name: 'response-formatter',
  priority: 100,
  async execute(_request, response, next) {
    await next()
    response.status ||= 200
    response.metadata ??= { timestamp: Date.now() }
  },
}

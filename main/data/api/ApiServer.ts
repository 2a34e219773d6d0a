import type { HttpMethod } from '@shared/data/api/define'
import {
  DataApiErrorFactory,
  isCustomStatusResult,
  SuccessStatus,
  toDataApiError,
} from '@shared/data/api/errors'
import type { DataRequest, DataResponse } from '@shared/data/api/transport'

import { DIAGNOSTICS_ENABLED, SLOW_THRESHOLD_MS } from '../../core/diagnostics'
import { loggerService } from '../../core/logger'
import { isDev } from '../../core/platform'
import type { ApiHandler, ApiHandlers } from './implementApi'
import { type ApiRequestContext, type Middleware, MiddlewareEngine } from './MiddlewareEngine'

const logger = loggerService.withContext('DataApi:Server')

/** Answers the data requests of the windows: finds the handler of a path and turns every failure into a response. */
export class ApiServer {
  private static instance: ApiServer | undefined

  private readonly middlewares = new MiddlewareEngine()
  private readonly patterns: Pattern[]

  static initialize(handlers: ApiHandlers): ApiServer {
    if (ApiServer.instance) throw new Error('ApiServer already initialized')
    return (ApiServer.instance = new ApiServer(handlers))
  }

  static getInstance(): ApiServer {
    if (!ApiServer.instance) throw new Error('ApiServer not initialized. Call initialize() first.')
    return ApiServer.instance
  }

  /** Makes room for the server of the next application in this process. */
  static reset(): void {
    ApiServer.instance = undefined
  }

  private constructor(private readonly handlers: ApiHandlers) {
    this.patterns = Object.keys(handlers)
      .filter((path) => path.includes(':'))
      .map(compile)
  }

  use(middleware: Middleware): void {
    this.middlewares.use(middleware)
  }

  /** Never rejects: whatever happens becomes a response. */
  async handleRequest(request: DataRequest): Promise<DataResponse> {
    const { id, method, path } = request
    const startedAt = Date.now()
    const clock = new RequestClock()
    try {
      const found = this.findHandler(path, method)
      if (!found) {
        const requestContext = { requestId: id, path, method, timestamp: startedAt }
        throw DataApiErrorFactory.notFound('Handler', `${method} ${path}`, requestContext)
      }
      const response: DataResponse = { id, status: 200 }
      const context: ApiRequestContext = { request, response, path, method, data: new Map() }
      await this.middlewares.executeMiddlewares(context)
      if (!response.error) {
        const call = { params: found.params, query: request.params, body: request.body }
        fill(response, method, await clock.time(async () => found.handler(call)))
      }
      if (clock.isOn) response.metadata = { ...response.metadata, ...clock.read() }
      clock.reportIfSlow(request)
      return response
    } catch (error) {
      const failure = toDataApiError(error, `${method} ${path}`)
      // What callers must expect, such as a record that is gone, would hide the real faults.
      if (failure.status < 500) logger.info(`Request refused: ${method} ${path}: ${failure.message}`)
      else logger.error(`Request handling failed: ${method} ${path}`, error)
      return { id, status: failure.status, error: failure.toJSON(), metadata: clock.read() }
    }
  }

  /** A literal path wins over patterns; among patterns the first in the table wins. */
  findHandler(
    path: string,
    method: HttpMethod,
  ): { handler: ApiHandler; params: Record<string, string> } | undefined {
    const exact = this.handlerOf(path, method)
    if (exact) return { handler: exact, params: {} }
    const segments = path.split('/')
    for (const pattern of this.patterns) {
      const handler = this.handlerOf(pattern.path, method)
      const params = handler && match(pattern, segments)
      if (params) return { handler, params }
    }
    return undefined
  }

  extractPathParams(pattern: string, path: string): Record<string, string> | undefined {
    return match(compile(pattern), path.split('/'))
  }

  getSystemInfo() {
    return {
      server: 'DataApiServer',
      version: '2.0',
      handlers: {
        paths: Object.keys(this.handlers),
        total: Object.values(this.handlers).reduce((sum, methods) => sum + Object.keys(methods).length, 0),
      },
      middlewares: this.middlewares.getMiddlewares(),
    }
  }

  private handlerOf(path: string, method: HttpMethod): ApiHandler | undefined {
    return Object.hasOwn(this.handlers, path) ? this.handlers[path]![method] : undefined
  }
}

function fill(response: DataResponse, method: HttpMethod, result: unknown): void {
  if (isCustomStatusResult(result)) {
    response.status = result.status
    response.data = result.data
    return
  }
  if (result !== undefined) response.data = result
  if (method === 'POST') response.status = SuccessStatus.CREATED
  else if (method === 'DELETE' && result === undefined) response.status = SuccessStatus.NO_CONTENT
  else response.status = SuccessStatus.OK
}

// ---- paths --------------------------------------------------------------------------------------------

interface Pattern {
  path: string
  segments: string[]
  /** The place of the one segment ":name*", which takes all that the others leave; -1 without one. */
  greedyAt: number
}

function compile(path: string): Pattern {
  const segments = path.split('/')
  return { path, segments, greedyAt: segments.findIndex(isGreedy) }
}

const isGreedy = (segment: string): boolean => /^:.+\*$/.test(segment)

function match({ segments, greedyAt }: Pattern, path: string[]): Record<string, string> | undefined {
  const extra = path.length - segments.length
  if (greedyAt === -1 ? extra !== 0 : extra < 0 || segments.findLastIndex(isGreedy) !== greedyAt) {
    return undefined
  }
  const params: Record<string, string> = {}
  for (const [index, segment] of segments.entries()) {
    const at = greedyAt !== -1 && index > greedyAt ? index + extra : index
    if (index === greedyAt) params[segment.slice(1, -1)] = path.slice(at, at + extra + 1).join('/')
    else if (segment.startsWith(':')) params[segment.slice(1)] = path[at]!
    else if (segment !== path[at]) return undefined
  }
  return params
}

// ---- times --------------------------------------------------------------------------------------------

/** Measures while developing or with diagnostics on; else it only tells the time. */
class RequestClock {
  readonly isOn = isDev || DIAGNOSTICS_ENABLED
  private readonly start = this.isOn ? performance.now() : 0
  private handlerDuration: number | undefined

  async time<T>(work: () => Promise<T>): Promise<T> {
    if (!isDev) return work()
    const start = performance.now()
    try {
      return await work()
    } finally {
      this.handlerDuration = performance.now() - start
    }
  }

  read(): { timestamp: number; duration?: number; handlerDuration?: number } {
    const timestamp = Date.now()
    if (!this.isOn) return { timestamp }
    const duration = performance.now() - this.start
    return this.handlerDuration === undefined
      ? { timestamp, duration }
      : { timestamp, duration, handlerDuration: this.handlerDuration }
  }

  reportIfSlow({ method, path }: DataRequest): void {
    if (!DIAGNOSTICS_ENABLED) return
    const duration = performance.now() - this.start
    if (duration <= SLOW_THRESHOLD_MS.dataApiRequest) return
    logger.info(`[Diagnostics/dataapi] ${duration.toFixed(1)}ms ${method} ${path}`)
  }
}

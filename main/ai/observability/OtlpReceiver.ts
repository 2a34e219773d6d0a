import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'

import { isRecord } from '@shared/utils/isRecord'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { logEventsFromPayload, spansFromPayload } from './claudeCodeOtlp'
import { isTracing } from './spans'
import type { TraceStorageService } from './TraceStorageService'
import type { AgentRuntimeTraceContext } from './turnSpans'

const logger = loggerService.withContext('OtlpReceiver')

const HOST = '127.0.0.1'
const MAX_PAYLOAD_BYTES = 8 * 1024 ** 2

/**
 * Takes in what the programs of agents tell of their turns. It answers nobody but the programs that this start of the
 * application has given its token.
 */
export class OtlpReceiver {
  private readonly token = randomBytes(32).toString('hex')
  private readonly contexts = new Map<string, AgentRuntimeTraceContext>()
  private listening: Promise<Server> | undefined

  constructor(private readonly store: Pick<TraceStorageService, 'saveEntity' | 'saveEvent'>) {}

  /** Of each session the turn that runs now, by its trace. */
  setContext(context: AgentRuntimeTraceContext): void {
    this.contexts.set(context.traceId, context)
  }

  /** The variables that make an agent's program report here. */
  async prepareEnv({ traceId, rootSpanId }: AgentRuntimeTraceContext): Promise<Record<string, string>> {
    this.listening ??= this.listen().catch((error: unknown) => {
      this.listening = undefined
      throw error
    })
    const address = (await this.listening).address() as { port: number }
    return {
      CLAUDE_CODE_ENABLE_TELEMETRY: '1',
      CLAUDE_CODE_ENHANCED_TELEMETRY_BETA: '1',
      OTEL_TRACES_EXPORTER: 'otlp',
      OTEL_LOGS_EXPORTER: 'otlp',
      OTEL_METRICS_EXPORTER: 'none',
      OTEL_EXPORTER_OTLP_PROTOCOL: 'http/json',
      OTEL_EXPORTER_OTLP_ENDPOINT: `http://${HOST}:${address.port}`,
      OTEL_EXPORTER_OTLP_HEADERS: `Authorization=Bearer ${this.token}`,
      OTEL_LOG_USER_PROMPTS: '1',
      OTEL_LOG_TOOL_DETAILS: '1',
      OTEL_LOG_TOOL_CONTENT: '1',
      TRACEPARENT: `00-${traceId}-${rootSpanId}-01`,
    }
  }

  async stop(): Promise<void> {
    const server = await this.listening?.catch(() => undefined)
    this.listening = undefined
    server?.closeAllConnections()
    server?.close()
  }

  private listen(): Promise<Server> {
    return new Promise((resolve, reject) => {
      const server = createServer((request, response) => void this.answer(request, response))
      server.once('error', reject).listen(0, HOST, () => resolve(server))
    })
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const reply = (status: number, message?: string) => {
      response
        .writeHead(status, { 'Content-Type': 'application/json' })
        .end(JSON.stringify(message ? { message } : {}))
    }
    if (!this.isKnown(request)) return reply(401)
    const take = request.method === 'POST' ? this.takers[request.url ?? ''] : undefined
    if (!take) return reply(404)
    try {
      take(await readJsonBody(request))
      reply(200)
    } catch (error) {
      const { message } = error as Error
      logger.warn('Refused what an agent told of its work', { path: request.url, message })
      reply(
        /too large/.test(message) ? 413 : error instanceof UnsupportedContentEncodingError ? 415 : 400,
        message,
      )
    }
  }

  private isKnown({ headers }: IncomingMessage): boolean {
    const given = Buffer.from(headers.authorization ?? '')
    const wanted = Buffer.from(`Bearer ${this.token}`)
    return given.length === wanted.length && timingSafeEqual(given, wanted)
  }

  private readonly takers: Record<string, ((payload: Record<string, unknown>) => void) | undefined> = {
    '/v1/traces': (payload) => {
      for (const span of spansFromPayload(payload, (traceId) => this.contexts.get(traceId))) {
        this.store.saveEntity(span)
      }
    },
    '/v1/logs': (payload) => {
      for (const { traceId, spanId, event } of logEventsFromPayload(payload)) {
        const topicId = this.contexts.get(traceId)?.topicId
        if (topicId) this.store.saveEvent(topicId, traceId, spanId, event)
      }
    },
  }
}

class UnsupportedContentEncodingError extends Error {
  override readonly name = 'UnsupportedContentEncodingError'
}

async function readJsonBody(
  request: AsyncIterable<Buffer> & Pick<IncomingMessage, 'headers'>,
  limit = MAX_PAYLOAD_BYTES,
): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request) {
    size += chunk.length
    if (size > limit) throw new Error('OTLP payload too large')
    chunks.push(chunk)
  }
  const encoding = (request.headers['content-encoding'] ?? '').toLowerCase()
  const text = (await decode(Buffer.concat(chunks), encoding, limit)).toString()
  const payload: unknown = text ? JSON.parse(text) : {}
  return isRecord(payload) ? payload : {}
}

async function decode(bytes: Buffer, encoding: string, limit: number): Promise<Buffer> {
  if (encoding === '' || encoding === 'identity') return bytes
  if (encoding !== 'gzip') {
    throw new UnsupportedContentEncodingError(`Unsupported OTLP content encoding: ${encoding}`)
  }
  try {
    return await promisify(gunzip)(bytes, { maxOutputLength: limit })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ERR_BUFFER_TOO_LARGE') throw error
    throw new Error('OTLP payload too large after gzip decompression', { cause: error })
  }
}

/**
 * For whoever starts an agent's program: the variables to give it, or nothing when nobody is to be told. Call it again with
 * each turn, so that the turn's spans stand below it.
 */
export async function prepareTraceEnv(
  context: AgentRuntimeTraceContext | undefined,
): Promise<Record<string, string> | undefined> {
  const receiver = context && isTracing() ? application.getReady('TraceStorageService')?.otlp : undefined
  if (!context || !receiver) return undefined
  receiver.setContext(context)
  return receiver.prepareEnv(context)
}

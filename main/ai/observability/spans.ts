import { AsyncLocalStorage } from 'node:async_hooks'
import { randomBytes } from 'node:crypto'

import { serializeError } from '@shared/ai/serializedError'
import type { SpanEntity, SpanEvent } from '@shared/ai/spanEntity'
import { toError } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('Spans')

/**
 * Spans tell how a turn spent its time. They are recorded in developer mode, and only while somebody takes them:
 *
 *     const stop = onDidEndSpan((entity) => store.save(entity))
 *
 * Otherwise everything here may be called all the same and costs nothing.
 */
export function onDidEndSpan(take: (entity: SpanEntity) => void): () => void {
  takers.add(take)
  return () => void takers.delete(take)
}
const takers = new Set<(entity: SpanEntity) => void>()

/** Spans under way, for whoever wants to see a turn before it is over. */
export const getRunningSpans = (traceId: string): SpanEntity[] =>
  [...running].filter((entity) => entity.traceId === traceId)
const running = new Set<SpanEntity>()

export const isTracing = (): boolean =>
  takers.size > 0 && application.getReady('PreferenceService')?.get('app.developer_mode.enabled') === true

interface SpanContext {
  traceId: string
  spanId: string
}

interface SpanOptions {
  attributes?: Record<string, unknown>
  /** Absent: the span in which this one starts, if any. */
  parent?: SpanContext
  topicId?: string
  modelName?: string
  kind?: SpanEntity['kind']
}

export class Span {
  private entity: SpanEntity | undefined
  /** Spans below belong to the same conversation. */
  readonly topicId: string | undefined
  readonly modelName: string | undefined

  constructor(
    readonly name: string,
    private readonly context: SpanContext,
    entity?: SpanEntity,
  ) {
    this.entity = entity
    this.topicId = entity?.topicId
    this.modelName = entity?.modelName
    if (entity) running.add(entity)
  }

  spanContext(): SpanContext {
    return this.context
  }

  isRecording(): boolean {
    return this.entity !== undefined
  }

  setUsage(usage: SpanEntity['usage']): void {
    if (this.entity) this.entity.usage = usage
  }

  setAttributes(attributes: Record<string, unknown>): void {
    if (!this.entity) return
    for (const [name, value] of Object.entries(attributes)) {
      if (value !== undefined) this.entity.attributes[name] = value
    }
  }

  addEvent(name: string, attributes: Record<string, unknown> = {}): void {
    const now = Date.now()
    const time: SpanEvent['time'] = [Math.floor(now / 1000), (now % 1000) * 1_000_000]
    this.entity?.events.push({ name, time, attributes, droppedAttributesCount: 0 })
  }

  recordException(error: { name?: string | null; message?: string | null }): void {
    this.addEvent('exception', {
      'exception.type': error.name ?? 'Error',
      'exception.message': error.message ?? '',
    })
  }

  /** Once; what comes later is forgotten. */
  end(status: SpanEntity['status'] = 'UNSET', message?: string): void {
    const { entity } = this
    if (!entity) return
    this.entity = undefined
    running.delete(entity)
    Object.assign(entity, { status, endTime: Date.now(), isEnd: true })
    if (message !== undefined) entity.attributes['status.message'] = message
    for (const take of takers) {
      try {
        take(entity)
      } catch (error) {
        logger.warn(`Failed to persist span ${this.name}`, serializeError(error))
      }
    }
  }
}

const active = new AsyncLocalStorage<Span>()

/** Spans that start within `work` hang below this one. */
export const withActiveSpan = <Value>(span: Span, work: () => Value): Value => active.run(span, work)

/** The span in which the caller runs. */
export const getActiveSpan = (): Span | undefined => active.getStore()

export function startSpan(name: string, options: SpanOptions = {}): Span {
  const around = active.getStore()
  const { attributes, parent, kind = 'INTERNAL' } = options
  const above = parent ?? around?.spanContext()
  const { topicId = around?.topicId, modelName = around?.modelName } = options
  const context = { traceId: above?.traceId ?? newId(16), spanId: newId(8) }
  if (!isTracing()) return new Span(name, context)
  const span = new Span(name, context, {
    id: context.spanId,
    traceId: context.traceId,
    parentId: above?.spanId ?? '',
    name,
    startTime: Date.now(),
    endTime: null,
    status: 'UNSET',
    kind,
    attributes: {},
    isEnd: false,
    events: [],
    links: [],
    ...(topicId !== undefined && { topicId }),
    ...(modelName !== undefined && { modelName }),
  })
  span.setAttributes({ ...attributes, 'trace.topicId': topicId, 'trace.modelName': modelName, modelName })
  return span
}

/** One call of `work` with its arguments and its result as a span; whatever comes of the call stays as it is. */
export async function withSpanFunc<Args extends unknown[], Value>(
  name: string,
  tag: string,
  work: (...args: NoInfer<Args>) => Promise<Value>,
  args: Args,
): Promise<Value> {
  const span = startSpan(name)
  if (!span.isRecording()) return withActiveSpan(span, () => work(...args))
  span.setAttributes({ tags: tag, inputs: JSON.stringify(args) })
  try {
    const value = await withActiveSpan(span, () => work(...args))
    span.setAttributes({ outputs: typeof value === 'string' ? value : JSON.stringify(value) })
    span.end('OK')
    return value
  } catch (error) {
    const failure = toError(error)
    span.recordException(failure)
    span.end('ERROR', failure.message)
    throw error
  }
}

const newId = (bytes: number) => randomBytes(bytes).toString('hex')

import { rm } from 'node:fs/promises'

import type { SpanEntity, SpanEvent } from '@shared/ai/spanEntity'
import { hideSecrets } from '@shared/utils/hideSecrets'

import { application } from '../../core/application'
import { BaseService, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { OtlpReceiver } from './OtlpReceiver'
import { getRunningSpans, onDidEndSpan } from './spans'
import { appendSpans, MergedSpans, readSpans, traceFileOf } from './traceFiles'

const logger = loggerService.withContext('TraceStorageService')

/** Spans of one turn end within moments of each other. */
const FLUSH_DELAY_MS = 500

/** Keeps what happened in the turns of each conversation, for developers. Nothing is recorded unless they want it. */
@Injectable('TraceStorageService')
@ServicePhase(Phase.WhenReady)
export class TraceStorageService extends BaseService {
  /** Where the programs of agents report. */
  readonly otlp = new OtlpReceiver(this)
  /** Lines to write, by file. */
  private readonly pending = new Map<string, string[]>()
  private writing: Promise<void> = Promise.resolve()
  private timer: NodeJS.Timeout | undefined

  protected override onInit(): void {
    this.registerDisposable(onDidEndSpan((span) => this.saveEntity(span)))
  }

  protected override async onStop(): Promise<void> {
    await this.otlp.stop()
    await this.flush()
  }

  /** What belongs to no conversation is shown nowhere, and isn't kept. */
  saveEntity(span: SpanEntity): void {
    if (!span.topicId) return
    const file = traceFileOf(span.topicId, span.traceId)
    const lines = this.pending.get(file) ?? []
    lines.push(encode(span))
    this.pending.set(file, lines)
    this.timer ??= setTimeout(() => void this.flush(), FLUSH_DELAY_MS)
  }

  /** Adds to a span that may come only later, or has long been written. */
  saveEvent(topicId: string, traceId: string, id: string, event: SpanEvent): void {
    const startTime = event.time[0] * 1000 + Math.floor(event.time[1] / 1_000_000)
    this.saveEntity({
      id,
      traceId,
      topicId,
      parentId: '',
      name: '',
      startTime,
      endTime: null,
      status: 'UNSET',
      kind: 'INTERNAL',
      attributes: {},
      isEnd: false,
      events: [event],
      links: [],
    })
  }

  /** Everything there is of a trace, spans under way included. */
  async getSpans(topicId: string, traceId: string): Promise<SpanEntity[]> {
    await this.flush()
    const spans = new MergedSpans()
    for (const span of getRunningSpans(traceId)) {
      if (span.topicId === topicId) spans.add(JSON.parse(encode(span)) as SpanEntity)
    }
    for (const span of await readSpans(traceFileOf(topicId, traceId), { topicId, traceId })) spans.add(span)
    return spans.list()
  }

  /** Frees the disk of all traces. */
  async cleanLocalData(): Promise<void> {
    await this.flush()
    await rm(application.getPath('feature.trace'), { recursive: true, force: true })
  }

  flush(): Promise<void> {
    clearTimeout(this.timer)
    this.timer = undefined
    const files = [...this.pending]
    this.pending.clear()
    // One after another, or two writes to a file could get mixed up.
    this.writing = this.writing.then(async () => {
      for (const [file, lines] of files) {
        try {
          await appendSpans(file, lines)
        } catch (error) {
          logger.error('Failed to write a trace', { file }, error as Error)
        }
      }
    })
    return this.writing
  }
}

/** Services and tools repeat keys wherever they like, so every text is searched for them. */
const encode = (span: SpanEntity): string =>
  JSON.stringify(span, (_name, value: unknown) => (typeof value === 'string' ? hideSecrets(value) : value))

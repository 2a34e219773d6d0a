import { writeFile } from 'node:fs/promises'
import type { Session } from 'node:inspector/promises'
import path from 'node:path'

import { app } from '@runtime'

import { loggerService } from './logger'

const logger = loggerService.withContext('Lifecycle')

/** When a service started and was up, in milliseconds from the start of its phase. */
export interface ServiceSpan {
  name: string
  startOffset: number
  endOffset: number
  duration: number
}

interface LagSummary {
  spikes: { at: number; lag: number }[]
  fires: number
  totalLag: number
  maxLag: number
  span: number
}

/**
 * Watches one phase of the start while diagnostics are on: what blocked the thread, and for `whenReady` a CPU
 * profile that the developer tools of a browser can open.
 */
export async function profilePhase(
  phase: string,
  epoch: number,
): Promise<{ finish(spans: readonly ServiceSpan[]): Promise<void> }> {
  const sampler = new EventLoopLagSampler()
  let profiler = phase === 'whenReady' ? new CpuProfiler() : undefined
  sampler.start(epoch)
  const reportFailure = (error: unknown): void =>
    logger.warn('[Diagnostics] Failed to write CPU profile', error)
  await profiler?.start().catch((error: unknown) => {
    reportFailure(error)
    profiler = undefined
  })
  return {
    async finish(spans) {
      logger.info(`\n${formatPhaseProfile(phase, spans, sampler.stop(), sampler.thresholdMs)}`)
      if (!profiler) return
      try {
        const file = path.join(app.getPath('logs'), `boot-${phase}.cpuprofile`)
        await profiler.stopAndWrite(file)
        logger.info(`[Diagnostics] CPU profile written to ${file}`)
      } catch (error) {
        reportFailure(error)
      }
    },
  }
}

/** Measures how long the event loop is blocked, by how late a timer fires. */
export class EventLoopLagSampler {
  private timer: NodeJS.Timeout | undefined
  private epoch = 0
  private expected = 0
  private summary: Omit<LagSummary, 'span'> = { spikes: [], fires: 0, totalLag: 0, maxLag: 0 }

  constructor(
    private readonly interval = 4,
    readonly thresholdMs = 10,
  ) {}

  start(epoch: number): void {
    this.epoch = epoch
    this.summary = { spikes: [], fires: 0, totalLag: 0, maxLag: 0 }
    this.expected = performance.now() + this.interval
    this.timer = setInterval(() => this.note(), this.interval).unref()
  }

  private note(): void {
    const now = performance.now()
    const lag = now - this.expected
    this.summary.fires++
    if (lag > 0) this.summary.totalLag += lag
    this.summary.maxLag = Math.max(this.summary.maxLag, lag)
    if (lag > this.thresholdMs) this.summary.spikes.push({ at: this.expected - this.epoch, lag })
    this.expected = now + this.interval
  }

  stop(): LagSummary {
    clearInterval(this.timer)
    // Work that has blocked the thread until now has also kept the timer from firing.
    if (performance.now() > this.expected) this.note()
    return { ...this.summary, span: performance.now() - this.epoch }
  }
}

class CpuProfiler {
  private session: Session | undefined

  async start(): Promise<void> {
    // Imported on use, because only these diagnostics need the inspector.
    const { Session } = await import('node:inspector/promises')
    this.session = new Session()
    this.session.connect()
    await this.session.post('Profiler.enable')
    await this.session.post('Profiler.setSamplingInterval', { interval: 1000 })
    await this.session.post('Profiler.start')
  }

  async stopAndWrite(file: string): Promise<void> {
    const { session } = this
    if (!session) return
    this.session = undefined
    try {
      const { profile } = await session.post('Profiler.stop')
      await writeFile(file, JSON.stringify(profile))
    } finally {
      session.disconnect()
    }
  }
}

const MIN_NAME_WIDTH = 24

export function formatPhaseProfile(
  phase: string,
  spans: readonly ServiceSpan[],
  lag: LagSummary,
  thresholdMs: number,
): string {
  const width = Math.max(MIN_NAME_WIDTH, ...spans.map(({ name }) => name.length))
  const short = (value: number): string => value.toFixed(1)
  const column = (value: number): string => `${short(value).padStart(8)}ms`
  return [
    `[Diagnostics] ${phase} — service spans (sorted by start offset)`,
    ...spans
      .toSorted((a, b) => a.startOffset - b.startOffset)
      .map(
        (span) =>
          `  ${span.name.padEnd(width)}  start=${column(span.startOffset)}  end=${column(span.endOffset)}  dur=${column(span.duration)}`,
      ),
    `[Diagnostics] ${phase} — event-loop lag: totalLag=${short(lag.totalLag)}ms maxLag=${short(lag.maxLag)}ms fires=${lag.fires} span=${short(lag.span)}ms (spikes >${thresholdMs}ms: ${lag.spikes.length})`,
    ...lag.spikes
      .toSorted((a, b) => a.at - b.at)
      .map(({ at, lag: late }) => `  blocked=${column(late)}  starting at offset=${column(at)}`),
  ].join('\n')
}

import { clamp } from '@shared/utils/clamp'

const SUSTAINED_MIN_MS = 1000
const TARGET_DELAY_FLOOR_SEC = 0.08
const TARGET_DELAY_CAP_SEC = 0.8
const STALL_RELEASE_SEC = 6
const RELAX_SEC = 0.3
const MAX_BACKLOG = 400
const MAX_FRAME_DT_MS = 100
/** Characters a second, at the least, once the last piece is there. */
const LEAST_PACE_AT_END = 300
/** Then all of it is shown, however seldom the page draws: who reads waits for nothing any more. */
const DRAIN_MS = 800
const MIN_STEP = 1
const STALL_ARM_ABS_MIN_SEC = 0.25
const STALL_ARM_FACTOR = 6
const GAP_SAMPLES = 32
/**
 * An answer that came while the window was hidden, or all at once, would otherwise be written out for ten seconds after
 * its end.
 */
const MOST_AT_END = 1000
/** More would hold up the page while it is read. */
const MOST_AT_ONCE = 10_000
/** No character with all its marks is longer. */
const MOST_MARKS = 100

const LOCALES = 'en-US de-DE es-ES zh-CN zh-TW ja-JP ru-RU el-GR fr-FR pt-PT ro-RO'.split(' ')
const segmenter = new Intl.Segmenter(LOCALES)

/**
 * Lets text that arrives in jolts appear at an even pace: it holds back a little, more after pauses, and lets go of the
 * rest quickly once the last piece is there. It knows no clock of its own.
 */
export class TextReveal {
  displayed = ''
  /** Characters that have come and aren't shown. */
  waiting = 0
  private pieces: string[] = []
  private received = 0
  private firstChunkAt = 0
  private lastArrivalAt = 0
  private lastFrameAt = 0
  /** When the first step came that knew of the end. */
  private endedAt = 0
  private stall = 0
  private credit = 0
  private gaps: number[] = []

  /** `mostAtEnd` characters are written out slowly once the last piece is there. */
  constructor(private readonly mostAtEnd = MOST_AT_END) {}

  get hasBegun(): boolean {
    return this.received > 0
  }

  /** Begins anew with a text that is there at once. */
  reset(displayed = ''): void {
    this.displayed = displayed
    this.pieces = []
    this.waiting = 0
    this.received = this.firstChunkAt = this.lastArrivalAt = this.lastFrameAt = this.endedAt = 0
    this.stall = this.credit = 0
    this.gaps = []
  }

  add(chunk: string, now: number): void {
    if (!chunk) return
    if (this.received === 0) this.firstChunkAt = now
    else if (this.lastArrivalAt > 0) this.noteGap((now - this.lastArrivalAt) / 1000)
    this.lastArrivalAt = now
    this.received += chunk.length
    this.waiting += chunk.length
    this.pieces.push(chunk)
  }

  /** A pause counts when it is long by itself and against the usual ones of this answer. */
  private noteGap(seconds: number): void {
    const usual = this.gaps.toSorted((a, b) => a - b)[this.gaps.length >> 1] ?? 0
    if (seconds > Math.max(STALL_ARM_ABS_MIN_SEC, STALL_ARM_FACTOR * usual))
      this.stall = Math.max(this.stall, seconds)
    this.gaps = [...this.gaps, seconds].slice(-GAP_SAMPLES)
  }

  /** Shows what is due at this frame; answers whether `displayed` has to be drawn. */
  step(now: number, isDone: boolean): boolean {
    if (this.waiting === 0) {
      if (!isDone && this.lastArrivalAt === 0) this.lastArrivalAt = now
      return isDone
    }
    const isFirst = this.lastFrameAt === 0
    const elapsed = isFirst ? 0 : now - this.lastFrameAt
    this.lastFrameAt = now
    if (isDone) return this.show(this.drainStep(now, elapsed))
    return this.show(isFirst ? MIN_STEP : this.liveStep(now, Math.min(elapsed, MAX_FRAME_DT_MS) / 1000))
  }

  private drainStep(now: number, elapsed: number): number {
    // Before the end, nothing may have come for a while.
    const passed = this.endedAt > 0 ? elapsed : Math.min(elapsed, MAX_FRAME_DT_MS)
    this.endedAt ||= now
    const left = this.endedAt + DRAIN_MS - now
    const due = left > 0 ? (this.waiting * passed) / (left + passed) : this.waiting
    const least = Math.max(MIN_STEP, (LEAST_PACE_AT_END * passed) / 1000)
    return Math.max(Math.ceil(least), Math.ceil(due), this.waiting - this.mostAtEnd)
  }

  private liveStep(now: number, seconds: number): number {
    const rate = (this.received / Math.max(now - this.firstChunkAt, SUSTAINED_MIN_MS)) * 1000
    this.stall *= Math.exp(-seconds / STALL_RELEASE_SEC)
    const target = rate * clamp(this.stall, TARGET_DELAY_FLOOR_SEC, TARGET_DELAY_CAP_SEC)
    const adjusted = rate + (this.waiting - target) / RELAX_SEC

    this.credit = adjusted > 0 ? this.credit + adjusted * seconds : 0
    const count = adjusted > 0 ? Math.floor(this.credit) : MIN_STEP
    if (adjusted > 0) this.credit -= count
    return Math.max(count, this.waiting - MAX_BACKLOG)
  }

  private show(count: number): boolean {
    const last = Math.min(count, MOST_AT_ONCE, this.waiting) - 1
    if (last < 0) return true
    // Only as much as may be needed is put together: very much may wait.
    let near = ''
    while (near.length <= last + MOST_MARKS && this.pieces.length > 0) near += this.pieces.shift()!
    // As a reader sees them, an emoji with its skin colour is one character.
    const from = Math.max(0, last - MOST_MARKS)
    const { index, segment } = segmenter.segment(near.slice(from, last + MOST_MARKS)).containing(last - from)!
    const end = from + index + segment.length
    this.displayed += near.slice(0, end)
    this.waiting -= end
    if (end < near.length) this.pieces.unshift(near.slice(end))
    return true
  }
}

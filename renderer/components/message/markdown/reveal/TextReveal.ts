import { clamp } from '@shared/utils/clamp'

const SUSTAINED_MIN_MS = 1000
const TARGET_DELAY_FLOOR_SEC = 0.08
const TARGET_DELAY_CAP_SEC = 0.8
const STALL_RELEASE_SEC = 6
const RELAX_SEC = 0.3
const MAX_BACKLOG = 400
const MAX_FRAME_DT_MS = 100
const POST_STREAM_STEP = 5
/** For which that step is meant; what is drawn less often shows more at once. */
const STEP_MS = 1000 / 60
const POST_STREAM_DRAIN_SEC = 2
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
    this.received = this.firstChunkAt = this.lastArrivalAt = this.lastFrameAt = this.stall = this.credit = 0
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
    if (this.lastFrameAt === 0) {
      this.lastFrameAt = now
      return this.show(isDone ? this.drainStep(0) : MIN_STEP)
    }
    const elapsed = now - this.lastFrameAt
    this.lastFrameAt = now
    const frame = Math.min(elapsed, MAX_FRAME_DT_MS)
    return this.show(isDone ? this.drainStep(frame) : this.liveStep(now, frame / 1000))
  }

  private drainStep(frame: number): number {
    const due = Math.ceil((this.waiting * frame) / (POST_STREAM_DRAIN_SEC * 1000))
    const least = POST_STREAM_STEP * Math.max(1, Math.round(frame / STEP_MS))
    return Math.max(least, due, this.waiting - this.mostAtEnd)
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

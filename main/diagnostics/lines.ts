import type { ReadableFileSnapshot } from '../files/fileSnapshot'

export type SourceKind = 'logs' | 'traces'

/** Both ends belong to it; in milliseconds. */
export interface TimeRange {
  fromMs: number
  toMs: number
}

/** Longer ones are never put together in memory. */
const MAX_LINE_BYTES = 4 * 1024 * 1024
const LINE_FEED = 0x0a

export class SourceChangedError extends Error {
  override readonly name = 'SourceChangedError'
  constructor() {
    super('A source changed while it was read')
  }
}

/** The lines of the first bytes of a file, each with its end; undefined stands for one that is too long. */
export async function* readRawLines(
  snapshot: ReadableFileSnapshot,
  bytes = snapshot.size,
): AsyncGenerator<Buffer | undefined> {
  let begun: Buffer[] = []
  let length = 0
  let read = 0
  const add = (piece: Buffer) => {
    length += piece.length
    if (length > MAX_LINE_BYTES) begun = []
    else begun.push(piece)
  }
  const finish = () => {
    const line = length > MAX_LINE_BYTES ? undefined : Buffer.concat(begun)
    begun = []
    length = 0
    return line
  }
  for await (const piece of snapshot.createReadStream(bytes) as AsyncIterable<Buffer>) {
    read += piece.length
    let start = 0
    for (let end = piece.indexOf(LINE_FEED); end !== -1; end = piece.indexOf(LINE_FEED, start)) {
      add(piece.subarray(start, end + 1))
      yield finish()
      start = end + 1
    }
    if (start < piece.length) add(piece.subarray(start))
  }
  if (length > 0) yield finish()
  if (read !== bytes) throw new SourceChangedError()
}

/**
 * Judges the lines of one file in their order: the time of one to keep, "malformed", or undefined for one to leave out.
 * An entry of the log may have several lines, and only the first has a time.
 */
export function createLineJudge(
  kind: SourceKind,
  range: TimeRange,
): (line: Buffer | undefined) => number | 'malformed' | undefined {
  let last: number | undefined
  return (line) => {
    if (!line) return 'malformed'
    const text = line.toString().trim()
    if (text === '' && last === undefined) return undefined
    const time = parseLineTimestamp(text, kind) ?? (kind === 'logs' ? last : undefined)
    if (time === undefined) return text === '' ? undefined : 'malformed'
    last = time
    return time >= range.fromMs && time <= range.toMs ? time : undefined
  }
}

function parseLineTimestamp(text: string, kind: SourceKind): number | undefined {
  if (kind === 'logs') {
    const [time] = /^\d{4}-\d{2}-\d{2}T[\d:.]+Z(?= )/.exec(text) ?? []
    return time === undefined ? undefined : Date.parse(time)
  }
  try {
    const { startTime } = JSON.parse(text) as { startTime?: unknown }
    return typeof startTime === 'number' && Number.isFinite(startTime) ? startTime : undefined
  } catch {
    return undefined // The caller counts it.
  }
}

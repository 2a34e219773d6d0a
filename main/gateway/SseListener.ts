import type { ChatChunk } from '@shared/ai/chat'
import type { SerializedError } from '@shared/ai/serializedError'

import type { FailedResult, StreamListener } from '../ai/stream/StreamListener'

/** Where the frames of a stream of server-sent events go. */
interface SseSink {
  write(frame: string): void
  end(): void
  /** False once the other side has gone, or the stream has ended. */
  isAlive(): boolean
}

export interface SseListenerOptions {
  id?: string
  /** What is written of a piece; nothing for null. */
  mapChunk?(chunk: ChatChunk): unknown
  /** In place of the plain JSON frames. */
  formatChunk?(chunk: ChatChunk): string | readonly string[] | null | undefined
  formatDone?(): string
  /** Absent: as if the answer were complete. */
  formatPaused?(): string
  formatError?(error: SerializedError): string
}

const dataFrame = (data: unknown): string => `data: ${JSON.stringify(data)}\n\n`

/** Writes a running answer as server-sent events, for as long as somebody reads them. */
export class SseListener implements StreamListener {
  readonly id: string

  constructor(
    private readonly sink: SseSink,
    private readonly options: SseListenerOptions = {},
  ) {
    this.id = options.id ?? `sse:${crypto.randomUUID()}`
  }

  isAlive = (): boolean => this.sink.isAlive()

  onChunk(chunk: ChatChunk): void {
    if (!this.isAlive()) return
    const { formatChunk, mapChunk } = this.options
    if (formatChunk) {
      for (const frame of [formatChunk(chunk) ?? []].flat()) if (frame) this.sink.write(frame)
      return
    }
    const value = mapChunk ? mapChunk(chunk) : chunk
    if (value !== null && value !== undefined) this.sink.write(dataFrame(value))
  }

  onDone(): void {
    this.end(() => this.formatDone())
  }

  onPaused(): void {
    this.end(() => this.options.formatPaused?.() ?? this.formatDone())
  }

  onError({ error }: Pick<FailedResult, 'error'>): void {
    this.end(() => this.options.formatError?.(error) ?? dataFrame({ type: 'error', error }))
  }

  private formatDone = (): string => this.options.formatDone?.() ?? 'data: [DONE]\n\n'

  private end(format: () => string): void {
    if (!this.isAlive()) return
    this.sink.write(format())
    this.sink.end()
  }
}

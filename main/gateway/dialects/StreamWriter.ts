import type { ChatChunk } from '@shared/ai/chat'

import { CallMemorizer } from '../callMemory'
import type { AnswerWriter } from './dialect'

/** What the writers of all dialects do alike. */
export abstract class StreamWriter implements AnswerWriter {
  protected inputTokens = 0
  protected outputTokens = 0
  private hasBegun = false
  private frames = ''
  private readonly memorizer = new CallMemorizer()

  /** Also without any piece an answer has its beginning and its end. */
  protected abstract begin(): void
  protected abstract take(chunk: ChatChunk): void
  protected abstract end(): void
  abstract whole(): object

  write(chunk: ChatChunk): string {
    this.memorizer.hear(chunk)
    if (chunk.type === 'message-metadata' || chunk.type === 'finish') this.count(chunk.messageMetadata)
    return this.collect(() => this.take(chunk))
  }

  finish(): string {
    return this.collect(() => this.end())
  }

  protected emit(data: object | string, event?: string): void {
    this.frames += formatEvent(data, event)
  }

  private collect(work: () => void): string {
    if (!this.hasBegun) this.begin()
    this.hasBegun = true
    work()
    const { frames } = this
    this.frames = ''
    return frames
  }

  private count(metadata: Extract<ChatChunk, { type: 'finish' }>['messageMetadata']): void {
    const { inputTokens, outputTokens } = metadata?.stats ?? {}
    this.inputTokens = inputTokens ?? this.inputTokens
    this.outputTokens = outputTokens ?? this.outputTokens
  }
}

/** One server-sent event. */
export const formatEvent = (data: object | string, event?: string): string =>
  `${event ? `event: ${event}\n` : ''}data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`

/** What a service sends along with a piece, under whichever name the service goes, to get it back later. */
export function findProof(metadata: object = {}, field: string): string | undefined {
  const values = Object.values(metadata).map((options: Record<string, unknown>) => options[field])
  return values.find((value): value is string => typeof value === 'string')
}

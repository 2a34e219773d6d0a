import type { ChatChunk } from '@shared/ai/chat'

interface LoggedChunk {
  chunk: ChatChunk
  /** Of pieces that were joined, the last. */
  seq: number
}

/**
 * All pieces of one answer. Pieces of one text that follow each other are kept as one: thousands of them become a few,
 * from which the message is put together and a window that comes late gets what it missed.
 */
export class ChunkLog {
  private readonly entries: LoggedChunk[] = []
  /** The number of the last piece; 0 before the first. */
  seq = 0

  add(chunk: ChatChunk): number {
    this.seq += 1
    const last = this.entries.at(-1)
    if (!last || !join(last.chunk, chunk)) this.entries.push({ chunk: { ...chunk }, seq: this.seq })
    else last.seq = this.seq
    return this.seq
  }

  /** Copies: what the log holds goes on growing. */
  read(): LoggedChunk[] {
    return this.entries.map(({ chunk, seq }) => ({ chunk: { ...chunk }, seq }))
  }

  findToolOutput(toolCallId: string): { output: unknown } | undefined {
    const entry = this.entries.findLast(
      ({ chunk }) => chunk.type === 'tool-output-available' && chunk.toolCallId === toolCallId,
    )
    return entry?.chunk.type === 'tool-output-available' ? { output: entry.chunk.output } : undefined
  }
}

/** Puts the second piece at the end of the first, if it goes on with the same text. */
function join(first: ChatChunk, next: ChatChunk): boolean {
  if (next.type === 'tool-input-delta') {
    if (first.type !== next.type || first.toolCallId !== next.toolCallId) return false
    first.inputTextDelta += next.inputTextDelta
    return true
  }
  if (next.type !== 'text-delta' && next.type !== 'reasoning-delta') return false
  if (first.type !== next.type || first.id !== next.id) return false
  first.delta += next.delta
  if (next.providerMetadata) first.providerMetadata = next.providerMetadata
  return true
}

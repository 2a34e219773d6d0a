import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import type { SerializedError } from '@shared/ai/serializedError'
import type { RuntimeTiming } from '@shared/data/message'

/**
 * Whoever wants to hear of a turn. Pieces come at once; ends are told to one listener after the other, in the order in
 * which they were added, and each is awaited.
 */
export interface StreamListener {
  /** One of the same id takes its place. */
  readonly id: string
  onChunk(chunk: ChatChunk, modelId: string, anchorMessageId: string | undefined, place: ChunkPlace): void
  onDone(result: ExecutionResult): void | Promise<void>
  /** The answer was ended before it was complete. */
  onPaused(result: ExecutionResult): void | Promise<void>
  onError(result: FailedResult): void | Promise<void>
  /** False once nothing can reach it any more. */
  isAlive(): boolean
  /** It was taken off the turn, and will not hear of its end. */
  onRemoved?(): void
}

/** Which piece of which turn it is; see shared/ipc/aiStream.ts. */
export interface ChunkPlace {
  turnId: string
  seq: number
}

/** How the answer of one model ended, or with `error` alone how a whole turn failed. */
export interface StreamExecutionResult {
  status: 'success' | 'paused' | 'error'
  turnId: string
  modelId?: string
  anchorMessageId?: string
  /** No other answer of the turn is still coming, and nothing follows by itself. */
  isTopicDone: boolean
  /** As far as it came; absent when nothing did. */
  finalMessage?: ChatMessage
  /** False when it ended before its first piece, so that no tool can have run. */
  hasBegun?: boolean
  /** Of a paused answer only when nobody wanted its end, as when a service fell silent. */
  error?: SerializedError
  /** Milliseconds of a clock that only runs forward. */
  timings?: { startedAt: number; completedAt?: number }
  runtimeTiming?: RuntimeTiming
}
export type ExecutionResult = StreamExecutionResult & { modelId: string }
export type FailedResult = StreamExecutionResult & { error: SerializedError }

/** For turns that nobody watches. */
export const nullStreamListener: StreamListener = {
  id: 'null',
  onChunk: () => {},
  onDone: () => {},
  onPaused: () => {},
  onError: () => {},
  isAlive: () => true,
}

/** These belong to one turn; all others follow a topic from turn to turn. */
export const belongsToTurn = ({ id }: StreamListener): boolean => /^(?:persistence|agent-runtime):/.test(id)
export const storesAnswers = ({ id }: StreamListener): boolean => id.startsWith('persistence:')
export const isRendererListener = ({ id }: StreamListener): boolean => id.startsWith('window:')

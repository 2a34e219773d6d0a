import type { ChatChunk } from '@shared/ai/chat'
import type { SerializedError } from '@shared/ai/serializedError'

/** What the agent's program lets its session know, in the order in which it happened. */
export type ConnectionEvent =
  /** A piece of the answer to the running turn. */
  | { type: 'chunk'; chunk: ChatChunk }
  /** The turn is over; with an error, it failed, and the program lives on. */
  | { type: 'turn-complete'; error?: SerializedError }
  /** The program goes on by this from now on, also after a restart. */
  | { type: 'resume-token'; resumeToken: string }
  /** The program is gone; with an error, unasked. Nothing comes after it. */
  | { type: 'end'; error?: SerializedError }

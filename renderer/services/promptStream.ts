import type { ChatChunk } from '@shared/ai/chat'
import type { SerializedError } from '@shared/ai/serializedError'

import { ipcApi } from './ipcApi'

interface PromptStream {
  streamId: string
  /** Asks the main process for the stream. */
  open: () => Promise<unknown>
  onChunk: (chunk: ChatChunk) => void
  signal?: AbortSignal | undefined
}

/** "paused": it was ended before it was complete, by this signal or by somebody else. */
type End = { status: 'success' | 'paused' } | { status: 'error'; error: SerializedError }

/** Follows one answer that no topic keeps, from its first piece to its end. Fails when there is no stream to be had. */
export async function followPromptStream({ streamId, open, onChunk, signal }: PromptStream): Promise<End> {
  const listening = new AbortController()
  const mine =
    <Payload extends { topicId: string }>(hear: (payload: Payload) => void) =>
    (payload: Payload) => {
      if (payload.topicId === streamId) hear(payload)
    }
  let stops: (() => void)[] = []
  try {
    return await new Promise<End>((resolve, reject) => {
      stops = [
        ipcApi.on(
          'ai.stream.chunk',
          mine(({ chunk }) => onChunk(chunk)),
        ),
        ipcApi.on(
          'ai.stream.done',
          mine(({ status }) => resolve({ status })),
        ),
        ipcApi.on(
          'ai.stream.error',
          mine(({ error }) => resolve({ status: 'error', error })),
        ),
      ]
      // The end of the stream ends this call, too.
      const abort = () => ipcApi.request('ai.stream.abort', { topicId: streamId }).catch(() => {})
      signal?.addEventListener('abort', abort, { once: true, signal: listening.signal })
      open().catch(reject)
    })
  } finally {
    listening.abort()
    stops.forEach((stop) => stop())
  }
}

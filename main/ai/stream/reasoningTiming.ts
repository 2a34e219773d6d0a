import type { ChatChunk } from '@shared/ai/chat'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('AiStreamManager')

type Metadata = Record<string, Record<string, unknown>>
type ThoughtEdge = Extract<ChatChunk, { type: 'reasoning-start' | 'reasoning-end' }>

interface OpenThought {
  startedAt: number
  epochStartedAt: number
  /** A reader keeps only the metadata that came last, so the end repeats all of it. */
  providerMetadata: Metadata
}

/** Notes on each thought when it began and how long it took; the stored message still tells. */
export function createReasoningTimer(): (chunk: ChatChunk) => ChatChunk {
  const open = new Map<string, OpenThought>()
  return (chunk) => {
    switch (chunk.type) {
      case 'reasoning-start': {
        const { id } = chunk
        if (open.has(id)) {
          logger.debug('reasoning-start received for an id that was never ended; overwriting timing', { id })
        }
        const epochStartedAt = Date.now()
        const providerMetadata = { ...chunk.providerMetadata } as Metadata
        open.set(id, { startedAt: performance.now(), epochStartedAt, providerMetadata })
        return withTiming(chunk, { startedAt: epochStartedAt })
      }
      case 'reasoning-delta':
        Object.assign(open.get(chunk.id)?.providerMetadata ?? {}, chunk.providerMetadata)
        return chunk
      case 'reasoning-end': {
        const { id } = chunk
        const thought = open.get(id)
        open.delete(id)
        if (thought) {
          const thinkingMs = Math.round(performance.now() - thought.startedAt)
          return withTiming(
            chunk,
            { startedAt: thought.epochStartedAt, thinkingMs },
            thought.providerMetadata,
          )
        }
        logger.debug('reasoning-end received with no matching reasoning-start; passing through', { id })
        return chunk
      }
      default:
        return chunk
    }
  }
}

function withTiming(
  chunk: ThoughtEdge,
  timing: { startedAt: number; thinkingMs?: number },
  earlier: Metadata = {},
): ChatChunk {
  const own = (chunk.providerMetadata ?? {}) as Metadata
  const zentri = { ...earlier['zentri'], ...own['zentri'], ...timing }
  return { ...chunk, providerMetadata: { ...earlier, ...own, zentri } } as ThoughtEdge
}

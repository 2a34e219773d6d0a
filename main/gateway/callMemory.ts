import type { ProviderMetadata } from 'ai'

import type { ChatChunk } from '@shared/ai/chat'
import type { ReasoningPart } from '@shared/data/message'

/**
 * Services want back what led to a call of a tool, together with its result: the thoughts before it, as they were signed,
 * and marks of their own. Not every dialect has a place for these, so they stay here for an hour.
 */
interface CallMemory {
  thoughts: ReasoningPart[]
  metadata?: ProviderMetadata
}

const CAPACITY = 1000
const LIFETIME_MS = 60 * 60_000
const calls = new Map<string, CallMemory & { at: number }>()

export function recallCall(id: string): CallMemory | undefined {
  const call = calls.get(id)
  return call && Date.now() - call.at < LIFETIME_MS ? call : undefined
}

/** Listens to an answer, and remembers its calls. */
export class CallMemorizer {
  private readonly thoughts = new Map<string, ReasoningPart>()

  hear(chunk: ChatChunk): void {
    if (chunk.type === 'reasoning-start' || chunk.type === 'reasoning-delta') {
      const { text, providerMetadata } = this.thoughts.get(chunk.id) ?? { text: '' }
      const metadata = pickMarks(chunk.providerMetadata, ['signature', 'redactedData']) ?? providerMetadata
      const delta = chunk.type === 'reasoning-delta' ? chunk.delta : ''
      this.thoughts.set(chunk.id, {
        type: 'reasoning',
        text: text + delta,
        ...(metadata && { providerMetadata: metadata }),
      })
    } else if (chunk.type === 'tool-input-available') {
      const metadata = pickMarks(chunk.providerMetadata, ['thoughtSignature', 'reasoning_details'])
      const thoughts = [...this.thoughts.values()]
      if (!metadata && thoughts.length === 0) return
      calls.set(chunk.toolCallId, { thoughts, metadata, at: Date.now() })
      if (calls.size > CAPACITY) calls.delete(calls.keys().next().value!)
    }
  }
}

function pickMarks(metadata: ProviderMetadata = {}, names: readonly string[]): ProviderMetadata | undefined {
  const marks = Object.entries(metadata).flatMap(([service, options]) => {
    const name = names.find((candidate) => options[candidate] !== undefined)
    return name ? [[service, { [name]: options[name] }]] : []
  })
  return marks.length > 0 ? structuredClone(Object.fromEntries(marks)) : undefined
}

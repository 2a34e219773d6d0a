import type { ProviderMetadata } from 'ai'

/**
 * Some services want back what they sent with a call of a tool, and clients have no place to keep it. Google's and
 * OpenRouter's stay here for an hour, under the call's id.
 */
const KEPT = {
  google: 'thoughtSignature',
  vertex: 'thoughtSignature',
  openrouter: 'reasoning_details',
} as const
const CAPACITY = 1000
const LIFETIME_MS = 60 * 60_000

const calls = new Map<string, { metadata: ProviderMetadata; at: number }>()

export function rememberCallMetadata(callId: string, metadata: ProviderMetadata | undefined): void {
  const kept = Object.entries(KEPT).flatMap(([service, field]) => {
    const value = metadata?.[service]?.[field]
    return value === undefined ? [] : [[service, { [field]: value }]]
  })
  if (kept.length === 0) return
  calls.delete(callId)
  calls.set(callId, { metadata: structuredClone(Object.fromEntries(kept)), at: Date.now() })
  if (calls.size > CAPACITY) calls.delete(calls.keys().next().value!)
}

export function recallCallMetadata(callId: string): ProviderMetadata | undefined {
  const call = calls.get(callId)
  return call && Date.now() - call.at < LIFETIME_MS ? call.metadata : undefined
}

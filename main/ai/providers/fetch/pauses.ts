import { setTimeout as wait } from 'node:timers/promises'

import type { FetchFunction } from '@ai-sdk/provider-utils'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { customFetch } from './customFetch'

const turns = new KeyedMutex()
let lastSent = -Infinity

/** Copilot blocks who asks too often, so people may set so many seconds between two of its requests. */
export function withPauses(seconds = 0): FetchFunction {
  if (seconds === 0) return customFetch
  // Providers are kept by their settings, in which functions count by identity.
  const known = patient.get(seconds)
  if (known) return known
  const send: FetchFunction = async (input, init) => {
    await turns.runExclusive('copilot', async () => {
      const rest = lastSent + seconds * 1000 - performance.now()
      if (rest > 0) await wait(rest, undefined, { signal: init?.signal ?? undefined })
      lastSent = performance.now()
    })
    return customFetch(input, init)
  }
  patient.set(seconds, send)
  return send
}
const patient = new Map<number, FetchFunction>()

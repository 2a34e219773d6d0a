import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as wait } from 'node:timers/promises'

import type { FetchFunction } from '@ai-sdk/provider-utils'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { customFetch } from './customFetch'

/** Whoever measures how long a model takes hears when its request begins to wait, and when it is sent. */
export const pauseWatcher = new AsyncLocalStorage<(isWaiting: boolean) => void>()

const turns = new KeyedMutex()
let lastSent = -Infinity

/** Copilot blocks who asks too often, so people may set so many seconds between two of its requests. */
export function withPauses(seconds = 0): FetchFunction {
  if (seconds === 0) return customFetch
  // Providers are kept by their settings, in which functions count by identity.
  const known = patient.get(seconds)
  if (known) return known
  const send: FetchFunction = async (input, init) => {
    const tell = pauseWatcher.getStore()
    tell?.(true)
    await turns.runExclusive('copilot', async () => {
      const rest = lastSent + seconds * 1000 - performance.now()
      if (rest > 0) await wait(rest, undefined, { signal: init?.signal ?? undefined })
      lastSent = performance.now()
    })
    tell?.(false)
    return customFetch(input, init)
  }
  patient.set(seconds, send)
  return send
}
const patient = new Map<number, FetchFunction>()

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
export function buildCopilotFetch(pauseSeconds = 0): FetchFunction {
  // Providers are kept by their settings, in which functions count by identity.
  const known = fetches.get(pauseSeconds)
  if (known) return known
  const send = announcePictures(pauseSeconds === 0 ? customFetch : withPauses(pauseSeconds))
  fetches.set(pauseSeconds, send)
  return send
}
const fetches = new Map<number, FetchFunction>()

/** It refuses a picture that the headers say nothing of. */
const announcePictures =
  (send: FetchFunction): FetchFunction =>
  (input, init) => {
    const body = typeof init?.body === 'string' ? init.body : ''
    // What people write stands in the JSON with its quotes escaped.
    if (!/"type":"(?:image_url|input_image)"/.test(body)) return send(input, init)
    const headers = new Headers(init?.headers)
    headers.set('Copilot-Vision-Request', 'true')
    return send(input, { ...init, headers })
  }

const withPauses =
  (seconds: number): FetchFunction =>
  async (input, init) => {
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

import { expect, it } from 'vitest'

import { delay } from './delay'

it('ends with the reason of an abort, before and during the wait', async () => {
  const reason = new Error('enough')
  await expect(delay(60_000, AbortSignal.abort(reason))).rejects.toBe(reason)
  const controller = new AbortController()
  const waiting = delay(60_000, controller.signal)
  controller.abort(reason)
  await expect(waiting).rejects.toBe(reason)
})

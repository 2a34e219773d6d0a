import { afterEach, expect, it, vi } from 'vitest'

import { application } from '../../core/application'
import { keepAwake } from './keepAwake'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('keeps the computer awake during long work, but not in its pauses', () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  let holds = 0
  const preventSleep = () => {
    holds += 1
    return { dispose: () => (holds -= 1) }
  }
  vi.spyOn(application, 'getReady').mockReturnValue({ preventSleep } as never)
  let isBusy = true
  const work = keepAwake('work', () => isBusy)
  const afterMinute = () => {
    vi.advanceTimersByTime(60_000)
    return holds
  }
  expect([holds, afterMinute()]).toEqual([0, 1])
  isBusy = false
  expect(afterMinute()).toBe(0)
  isBusy = true
  expect(afterMinute()).toBe(1)
  work.dispose()
  expect(afterMinute()).toBe(0)
})

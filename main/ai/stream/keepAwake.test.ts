import { afterEach, expect, it, vi } from 'vitest'

import { application } from '../../core/application'
import { keepAwake } from './keepAwake'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('keeps the computer awake during a long answer, unless that waits for the person', () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  let holds = 0
  const preventSleep = () => {
    holds += 1
    return { dispose: () => (holds -= 1) }
  }
  vi.spyOn(application, 'getReady').mockReturnValue({ preventSleep } as never)
  let isWaiting = false
  const answer = keepAwake(() => isWaiting)
  const afterMinute = () => {
    vi.advanceTimersByTime(60_000)
    return holds
  }
  expect([holds, afterMinute()]).toEqual([0, 1])
  isWaiting = true
  expect(afterMinute()).toBe(0)
  isWaiting = false
  expect(afterMinute()).toBe(1)
  answer.dispose()
  expect(afterMinute()).toBe(0)
})

import { expect, it } from 'vitest'

import { TextReveal } from './TextReveal'

const FRAME = 1000 / 60

/** Steps until nothing waits, and how much appeared at each. */
function drain(reveal: TextReveal, from: number): number[] {
  const shown: number[] = []
  for (let now = from; reveal.waiting > 0; now += FRAME) {
    const before = reveal.displayed.length
    reveal.step(now, true)
    shown.push(reveal.displayed.length - before)
  }
  return shown
}

it.each([
  [1000, 9, 177],
  [400, 5, 80],
  [3, 3, 1],
])('lets %i characters go at the end, %i at first, in %i steps', (length, first, steps) => {
  const reveal = new TextReveal()
  reveal.add(`x${'y'.repeat(length)}`, 0)
  reveal.step(FRAME, false)
  expect(reveal.displayed).toBe('x')
  const shown = drain(reveal, 2 * FRAME)
  expect([shown[0], shown.length]).toEqual([first, steps])
  expect(reveal.displayed).toBe(`x${'y'.repeat(length)}`)
  // The last word is sent once more, and then there is peace.
  expect(reveal.step(99_999, true)).toBe(true)
})

it('takes no longer for the end when it is drawn less often', () => {
  const reveal = new TextReveal()
  reveal.add('x'.repeat(401), 0)
  reveal.step(FRAME, false)
  let steps = 0
  for (let now = 4 * FRAME; reveal.waiting > 0; now += 3 * FRAME) {
    reveal.step(now, true)
    steps += 1
  }
  expect(steps).toBe(Math.ceil(80 / 3))
})

it('follows a steady stream closely, and never keeps more than 400 characters back', () => {
  const reveal = new TextReveal()
  const waiting: number[] = []
  let now = 1000
  for (let frame = 0; frame < 600; frame += 1, now += FRAME) {
    if (frame % 3 === 0) reveal.add('abcde', now)
    reveal.step(now, false)
    waiting.push(reveal.waiting)
  }
  // A hundred characters a second, and 0.08 seconds of them.
  expect(Math.max(...waiting.slice(-100))).toBeLessThan(16)
  reveal.add('z'.repeat(2000), now)
  reveal.step(now + FRAME, false)
  expect(reveal.waiting).toBeLessThanOrEqual(400)
})

it('keeps back more after a pause, so that the next one is not seen', () => {
  const backlogAfter = (pause: number) => {
    const reveal = new TextReveal()
    let now = 1000
    const run = (frames: number) => {
      for (let frame = 0; frame < frames; frame += 1, now += FRAME) {
        if (frame % 3 === 0) reveal.add('abcdefghij', now)
        reveal.step(now, false)
      }
    }
    run(300)
    now += pause
    run(120)
    return reveal.waiting
  }
  expect(backlogAfter(600)).toBeGreaterThan(3 * backlogAfter(0))
})

it('takes a character with all its marks as one', () => {
  const reveal = new TextReveal()
  reveal.add('👍🏽e\u0301!', 0)
  reveal.step(1, false)
  expect(reveal.displayed).toBe('👍🏽')
})

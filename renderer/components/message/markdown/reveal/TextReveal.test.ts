import { expect, it } from 'vitest'

import { TextReveal } from './TextReveal'

const FRAME = 1000 / 60

it.each([
  [60, 1000],
  [18, 1000],
  [3, 1000],
  [60, 30],
])('lets go of the rest within a second when it is drawn %i times in one', (rate, length) => {
  const frame = 1000 / rate
  const reveal = new TextReveal()
  reveal.add('x'.repeat(length + 1), 0)
  reveal.step(frame, false)
  expect(reveal.waiting).toBe(length)
  const shown: number[] = []
  let now = frame
  while (reveal.waiting > 0) {
    const before = reveal.displayed.length
    reveal.step((now += frame), true)
    shown.push(reveal.displayed.length - before)
  }
  expect(now - 2 * frame).toBeLessThan(1000)
  // Evenly, and not with one leap at the end of that time.
  expect(Math.max(...shown) - Math.min(...shown.slice(0, -1))).toBeLessThan(length / 2)
  // The last word is sent once more, and then there is peace.
  expect(reveal.step(99_999, true)).toBe(true)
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

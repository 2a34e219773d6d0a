import { expect, it } from 'vitest'

import { createDurationFormatter, formatRelativeTime, getLocaleFirstDayOfWeek } from './time.ts'

it.each([
  [999.4, '999ms'],
  [999.5, '1,000ms'],
  [1000, '1s'],
  [59_949, '59.9s'],
  [59_950, '1m 0s'],
  [61_234, '1m 1.2s'],
])('writes a duration of %d ms', (ms, text) => {
  expect(createDurationFormatter('en')(ms)).toBe(text)
})

it.each([
  [0, 'now'],
  [30, 'in 1 minute'],
  [-(59 * 60 + 40), '1 hour ago'],
  [-(23 * 3600 + 40 * 60), 'yesterday'],
  [-365 * 86_400, '365 days ago'],
])('writes %d seconds from now', (seconds, text) => {
  expect(formatRelativeTime(new Date(seconds * 1000), 'en', 0)).toBe(text)
})

it('knows where the week begins', () => {
  expect(['en-US', 'de-DE', 'ar-EG'].map(getLocaleFirstDayOfWeek)).toEqual([0, 1, 6])
})

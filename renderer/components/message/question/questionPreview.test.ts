import { expect, it } from 'vitest'

import { buildUserMessageTextPreview } from './questionPreview'

const lines = (count: number, end = '\n') =>
  Array.from({ length: count }, (_, index) => `line ${index + 1}`).join(end)

it.each([
  ['ten lines and blank ones after them', `${lines(10)}\n \n\n`, false, 10],
  ['one more', lines(11), true, 10],
  ['blank lines between them', lines(10, '\n \n\n'), false, 10],
  ['endings of every kind', `${lines(5, '\r\n')}\r${lines(6, '\r')}`, true, 10],
  ['one line that is long', 'word '.repeat(20_000), true, 1],
])('shows the beginning of a long question: %s', (_, text, isTruncated, count) => {
  const preview = buildUserMessageTextPreview(text)
  expect(preview.isTruncated).toBe(isTruncated)
  expect(preview.content.match(/\S.*/g)).toHaveLength(count)
  expect(preview.content.length).toBeLessThanOrEqual(1000)
  expect(text.startsWith(preview.content)).toBe(true)
  expect(preview.content).toBe(preview.content.trim())
})

import { expect, it } from 'vitest'

import { cutAtWord } from './cutAtWord'

it.each([
  ['One two three', 20, 'One two three'],
  ['One two three', 13, 'One two three'],
  ['One two three', 12, 'One two'],
  ['One two three', 7, 'One two'],
  ['地中海贸易的历史', 4, '地中海贸'],
  [`See ${'x'.repeat(100)}`, 60, `See ${'x'.repeat(56)}`],
  ['👍👍👍', 2, '👍👍'],
  ['👍👍 👍', 3, '👍👍'],
])('cuts %j after %i characters at the latest', (text, length, expected) => {
  expect(cutAtWord(text, length)).toBe(expected)
})

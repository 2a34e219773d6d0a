import { expect, it } from 'vitest'

import { findSameEnds } from './findSameEnds'

it.each([
  ['one two', 'one new two', [4, 3]],
  ['aa', 'aaa', [2, 0]],
  ['same', 'same', [4, 0]],
  ['', 'new', [0, 0]],
  ['abc', 'xyz', [0, 0]],
  ['abc', 'abd', [2, 0]],
  ['abc', 'xbc', [0, 2]],
])('what %j and %j have in common', (before, after, expected) => {
  expect(findSameEnds(before, after)).toEqual(expected)
})

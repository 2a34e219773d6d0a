import { expect, it } from 'vitest'

import { findDictionary } from './dictionaries'

it.each([
  ['en-GB', 'en-GB'],
  ['en-IE', 'en-GB'],
  ['en-US', 'en-US'],
  ['en', 'en-US'],
  ['de-AT', 'de'],
  ['pt-BR', 'pt-BR'],
  ['ja-JP', undefined],
])('checks what a system in %s writes by %s', (locale, dictionary) =>
  expect(findDictionary(locale)).toBe(dictionary),
)

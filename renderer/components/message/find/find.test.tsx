import { expect, it } from 'vitest'

import { findRangesInScope, findTextMatches } from './textMatches'

it.each([
  ['literally', 'a.c abc', 'a.c', {}, ['a.c']],
  ['in any case', 'Über über ÜBER', 'über', {}, ['Über', 'über', 'ÜBER']],
  ['accents as they are typed', 'Résumé resume RESUME', 'resume', {}, ['resume', 'RESUME']],
  ['in this case', 'Über über ÜBER', 'über', { caseSensitive: true }, ['über']],
  ['whole words', 'cat concat cat. category', 'cat', { wholeWord: true }, ['cat', 'cat']],
  ['several whole words', 'a fat cat, fat category', 'fat cat', { wholeWord: true }, ['fat cat']],
  ['numbers', '1\u00A0450\u202F000 1 450', '1 450', { caseSensitive: true }, ['1\u00A0450', '1 450']],
  ['nothing for nothing', 'abc', '', {}, []],
  ['not twice in one place', 'aaaa', 'aa', {}, ['aa', 'aa']],
])('finds %s', (_, text, searched, options, expected) => {
  const matches = findTextMatches(text, searched, options)
  expect(matches.map(({ start, end }) => text.slice(start, end))).toEqual(expected)
})

it('finds what stands in several elements', () => {
  const root = document.createElement('div')
  root.innerHTML = '<p>one sea<b>rch</b><i>ing</i> two</p><p>Searching</p>'
  const ranges = findRangesInScope(root, 'searching')
  expect(ranges.map(String)).toEqual(['searching', 'Searching'])
  expect(ranges[0]).toMatchObject({ startOffset: 4, endOffset: 3 })
  expect(findRangesInScope(root, 'os')).toEqual([])
})

import { expect, it } from 'vitest'

import { findMatches, getSearchMatchScore, isNarrowerSearch } from './searchScore'

const names = ['GPT-4o mini', 'GPT-4.1', 'Claude Sonnet 4', 'Qwen3 Max']

it.each([
  ['gpt', ['GPT-4o mini', 'GPT-4.1']],
  ['gpt4o', ['GPT-4o mini']],
  ['cs4', ['Claude Sonnet 4']],
  ['4 gpt', ['GPT-4o mini', 'GPT-4.1']],
  ['sonnet gpt', []],
  ['  ', names],
  ['-', []],
])('"%s" finds %j', (keywords, expected) => {
  const found = names.filter(
    (value) => getSearchMatchScore(keywords, [{ value, weight: 0, allowAbbreviation: true }]) !== null,
  )
  expect(found).toEqual(expected)
})

it('ranks a match at the start, then the stronger field, then a looser spelling', () => {
  const score = (value: string, weight = 0) =>
    getSearchMatchScore('gpt4', [{ value, weight, allowAbbreviation: true }])
  expect(score('gpt4')).toBe(0)
  expect([score('gpt4'), score('my gpt4'), score('gpt4', 1), score('GPT-4'), score('g-p-text-4')]).toEqual(
    [score('gpt4'), score('my gpt4'), score('gpt4', 1), score('GPT-4'), score('g-p-text-4')].sort(
      (a, b) => a! - b!,
    ),
  )
})

it.each([
  ['gpt', 'gp', true],
  ['gpt mini', 'gpt', true],
  ['gpt mini', 'gpt m', true],
  ['gp', 'gpt', false],
  ['mini gpt', 'gpt', false],
  // A sign alone finds nothing.
  ['-g', '-', false],
])('knows whether "%s" can only find what "%s" has found: %s', (longer, before, expected) => {
  expect(isNarrowerSearch(longer, before)).toBe(expected)
})

it('finds the same whether somebody types on, takes letters back or begins anew', () => {
  const entries = names.map((value) => [{ value, weight: 0, allowAbbreviation: true }])
  const find = (list: typeof entries, text: string) => [...findMatches(list, (fields) => fields, text)]
  for (const text of ['', 'g', 'gp', 'gpt', 'gp', 'm', 'g', 'gpt m', '', 'max', 'gpt-', '-'])
    expect(find(entries, text), text).toEqual(find([...entries], text))
})

it('keeps what a first letter has found, also when the field was emptied since', () => {
  const entries = names.map((value) => [{ value, weight: 0, allowAbbreviation: true }])
  const find = (text: string) => findMatches(entries, (fields) => fields, text)
  const found = find('g')
  find('')
  expect(find('g')).toBe(found)
})

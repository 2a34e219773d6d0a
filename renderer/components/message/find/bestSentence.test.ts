import { expect, it } from 'vitest'

import { findBestSentence } from './bestSentence'

const TERMS = `r the machine, and hand them on. The policy begins on 1 May.

Water damage is covered up to $5,000. The rate is 3.5% a year.
The fee is due in June. The fee is the same for all. There is the form.

保险从五月开始。水损最高赔付五千元。`

it.each([
  ['Is water damage covered?', 'Water damage is covered up to $5,000.'],
  ['You pay **3.5%**', 'The rate is 3.5% a year.'],
  ['水损赔多少？', '水损最高赔付五千元。'],
  ['Why is the sky blue?', undefined],
  ['', undefined],
])('finds what answers %j', (asked, answer) => {
  const best = findBestSentence(TERMS, asked)
  expect(best && TERMS.slice(best.start, best.end)).toBe(answer)
})

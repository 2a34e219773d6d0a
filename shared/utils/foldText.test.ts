import { expect, it } from 'vitest'

import { foldText } from './foldText'
import { searchFor } from './searchFor'

it.each([
  ['Müller, STRASSE', 'muller, strasse'],
  ['Straße', 'strasse'],
  ['ΟΔΌΣ', 'οδοσ'],
  ['Đà Nẵng', 'da nang'],
  ['L’Œuvre', "l'oeuvre"],
  ['İstanbul', 'istanbul'],
  ['２０２７ ｶﾞスのーと', '2027 がすのーと'],
  ['أحمد كِتَابٌ آخر', 'احمد كتاب اخر'],
  ['שָׁלוֹם', 'שלום'],
  // Other letters, not accents.
  ['हिन्दी 한국어', 'हिन्दी 한국어'],
])('folds "%s" to "%s"', (text, folded) => {
  expect(foldText(text)).toBe(folded)
})

it('finds each word in any of the texts', () => {
  const fits = searchFor('  fs   LOCÁL ')
  expect(fits('Local tools', null, 'FS')).toBe(true)
  expect(fits('Local tools')).toBe(false)
  expect(searchFor(' ')(undefined)).toBe(true)
})

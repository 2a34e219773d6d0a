import { expect, it } from 'vitest'

import { foldText } from './foldText'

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

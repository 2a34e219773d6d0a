import { expect, it } from 'vitest'

import { mayBeTurned, turnJoinedLetters } from './joinedLetters'

it('keeps the order of Arabic letters that are printed as one', () => {
  const pieces = [{ str: 'الدرس األول: ' }, { str: 'ثالثة' }, { str: 'إلى' }]
  const printed = 'ل و لأ ا س ر د ل ا ة ث لا ث ى ل إ'.split(' ')
  expect(pieces.map(({ str }) => mayBeTurned(str))).toEqual([true, true, true])
  expect(mayBeTurned('ثلاثة')).toBe(false)
  expect(turnJoinedLetters(pieces, printed)).toEqual([
    { str: 'الدرس الأول: ' },
    { str: 'ثلاثة' },
    { str: 'إلى' },
  ])
  expect(turnJoinedLetters(pieces, ['غ'])).toEqual(pieces)
})

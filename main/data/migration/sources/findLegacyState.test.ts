import { LEGACY_STATE, type LegacyWord } from '@shared/data/legacyNames'
import { makeWindowState, OLD_STATE } from '@tests/support/oldProfile/windowState'
import { expect, it } from 'vitest'

import { findLegacyState } from './findLegacyState'

/** Nobody could tell them from other texts and lists. */
const UNKNOWN: LegacyWord[] = ['noteMarks']
/** Empty lists are as good as none. */
const EMPTY: LegacyWord[] = ['miniAppsHidden', 'miniAppsPinned']

it('finds what has a name that nobody knows by what it holds', () => {
  const state = makeWindowState('small')
  const words = Object.keys(LEGACY_STATE) as LegacyWord[]
  for (const word of words.filter((one) => ![...UNKNOWN, ...EMPTY].includes(one))) {
    expect(findLegacyState(state, word), word).toEqual(OLD_STATE[word])
  }
})

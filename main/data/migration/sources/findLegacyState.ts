import { LEGACY_STATE, type LegacyWord } from '@shared/data/legacyNames'

import type { ReduxStateReader } from './types'

export function findLegacyState(state: ReduxStateReader, word: LegacyWord): unknown {
  const place = LEGACY_STATE[word]
  return place ? state.get(place.slice, place.path) : undefined
}

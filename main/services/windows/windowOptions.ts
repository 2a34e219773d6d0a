import { nativeTheme, type WindowOptions } from '@runtime'

import { isMac, isWin } from '../../core/platform'
import { getWindowTypeMetadata, type WindowOptionSet, type WindowType } from './windowTypes'

/**
 * The options of one new window: the type's, its own for this system, the caller's, the caller's for this
 * system. Later ones win, also inside `webPreferences`; any other nested record is replaced whole.
 */
export function mergeWindowOptions(type: WindowType, overrides: WindowOptionSet = {}): WindowOptions {
  const own = getWindowTypeMetadata(type).windowOptions
  const sources = [own, pickPlatformOverride(own), overrides, pickPlatformOverride(overrides)]
  const { platformOverrides: _, ...merged }: WindowOptionSet = Object.assign({}, ...sources)
  const webPreferences = Object.assign({}, ...sources.map((source) => source?.webPreferences))
  return { ...merged, webPreferences }
}

function pickPlatformOverride({ platformOverrides }: WindowOptionSet): WindowOptions | undefined {
  if (isMac) return platformOverrides?.mac
  return isWin ? platformOverrides?.win : platformOverrides?.linux
}

/** What a window of ours looks like until its page has painted. */
export const windowColors = (): WindowOptions => ({
  backgroundColor: nativeTheme.shouldUseDarkColors ? '#181818' : '#FFFFFF',
})

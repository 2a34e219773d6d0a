import type { NativeTheme } from '../types'

export const nativeTheme: NativeTheme = {
  shouldUseDarkColors: false,
  source: 'system',
  onUpdated: () => () => {},
}

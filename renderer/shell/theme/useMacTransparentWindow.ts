import { isMac } from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'

/** Whether the desktop shines through the window's frame. */
export function useMacTransparentWindow(): boolean {
  const [style] = usePreference('ui.window_style')
  return isMac && style === 'transparent'
}

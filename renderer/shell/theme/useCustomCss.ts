import { useLayoutEffect } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'

export const STYLE_ID = 'user-defined-custom-css'

/**
 * Stands in style sheets that were written for the application's previous generation. They are kept for the user
 * to adapt, and applied nowhere.
 */
export const LEGACY_CUSTOM_CSS_MARKER = '/* vorelith: written for an earlier version, not applied */'

/** Applies the user's own style sheet while the component is shown. */
export function useCustomCss(): void {
  const [css] = usePreference('ui.custom_css')
  useLayoutEffect(() => {
    if (!css || css.includes(LEGACY_CUSTOM_CSS_MARKER)) return
    const element = document.createElement('style')
    element.id = STYLE_ID
    element.textContent = css
    document.head.append(element)
    return () => element.remove()
  }, [css])
}

import { useCallback } from 'react'

import { getForegroundColor } from '@renderer/components/kit'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'
import { loggerService } from '@renderer/services/LoggerService'
import { getDefaultValue } from '@renderer/services/PreferenceService'

import { toHexColor } from './toHexColor'

const logger = loggerService.withContext('useUserTheme')

const preferences = {
  colorPrimary: 'ui.theme_user.color_primary',
  userFontFamily: 'ui.theme_user.font_family',
  userCodeFontFamily: 'ui.theme_user.code_font_family',
} as const

interface UserTheme {
  /** Any colour that a style sheet may name. */
  colorPrimary: string
  /** Names of fonts; empty: the application's own. */
  userFontFamily: string
  userCodeFontFamily: string
}

/** The colour and the fonts that the user has chosen. */
export function useUserTheme() {
  const [userTheme, storeUserTheme] = useMultiplePreferences(preferences)
  const setUserTheme = useCallback(
    async (next: UserTheme) => {
      applyUserTheme(next)
      await storeUserTheme(next)
    },
    [storeUserTheme],
  )
  return {
    colorPrimary: parseColor(userTheme.colorPrimary),
    userTheme: userTheme as UserTheme,
    initUserTheme: applyUserTheme,
    setUserTheme,
  }
}

function applyUserTheme({ colorPrimary, userFontFamily, userCodeFontFamily }: UserTheme): void {
  const color = parseColor(colorPrimary)
  const { style } = document.documentElement
  style.setProperty('--zs-theme-primary', color)
  style.setProperty('--zs-theme-primary-foreground', getForegroundColor(color))

  const setFont = (variable: string, family: string) => {
    if (family.trim()) style.setProperty(variable, `'${family.replaceAll(/['\\]/g, '\\$&')}'`)
    else style.removeProperty(variable)
  }
  setFont('--app-user-font-family', userFontFamily)
  setFont('--app-user-code-font-family', userCodeFontFamily)
}

/** A colour that was migrated or edited by hand may be none: it must not keep the window from opening. */
function parseColor(text: string): string {
  const color = toHexColor(text)
  if (color) return color
  const fallback = getDefaultValue(preferences.colorPrimary)
  logger.warn(`"${text}" is no colour, using ${fallback}`)
  return fallback
}

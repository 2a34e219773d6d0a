import { ThemeMode } from '@shared/data/preference'
import type { NativeThemeName } from '@shared/ipc/system'
import { type ReactNode, useCallback, useEffect, useLayoutEffect, useMemo, useState } from 'react'

import { isMac, isWin } from '@renderer/components/kit'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { usePreference } from '@renderer/hooks/usePreference'
import { ThemeContext, type ThemeContextValue } from '@renderer/hooks/useTheme'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { useUserTheme } from './useUserTheme'

const logger = loggerService.withContext('ThemeProvider')

const NEXT: Readonly<Record<string, ThemeMode>> = { light: 'dark', dark: 'system', system: 'light' }
const systemPrefersDark = () => matchMedia('(prefers-color-scheme: dark)').matches

/** Gives the window the colours and fonts that the user has chosen. */
export function ThemeProvider({ children }: { children: ReactNode }) {
  const [settedTheme, storeTheme] = usePreference('ui.theme_mode', { optimistic: false })
  const systemTheme = useSystemTheme(settedTheme)
  const theme = settedTheme === 'light' || settedTheme === 'dark' ? settedTheme : systemTheme
  const { userTheme, initUserTheme } = useUserTheme()

  const setTheme = useCallback(
    (mode: ThemeMode) => {
      storeTheme(mode).catch(() => {}) // The hook has logged it; the old theme stays.
    },
    [storeTheme],
  )
  const isKnown = Object.hasOwn(NEXT, settedTheme)
  useEffect(() => {
    if (!isKnown) setTheme(ThemeMode.system)
  }, [isKnown, setTheme])

  useLayoutEffect(() => {
    // Components are styled by the body's class, utility classes by that of the root.
    for (const { classList } of [document.documentElement, document.body]) {
      classList.remove('light', 'dark')
      classList.add(theme)
    }
  }, [theme])
  useLayoutEffect(() => {
    document.body.setAttribute('os', isMac ? 'mac' : isWin ? 'windows' : 'linux')
  }, [])
  useLayoutEffect(() => initUserTheme(userTheme), [initUserTheme, userTheme])

  const value = useMemo<ThemeContextValue>(
    () => ({
      theme,
      settedTheme,
      setTheme,
      toggleTheme: () => setTheme(NEXT[settedTheme] ?? ThemeMode.system),
    }),
    [theme, settedTheme, setTheme],
  )
  return <ThemeContext value={value}>{children}</ThemeContext>
}

function useSystemTheme(settedTheme: ThemeMode): NativeThemeName {
  const [systemTheme, setSystemTheme] = useState<NativeThemeName>(() =>
    systemPrefersDark() ? 'dark' : 'light',
  )
  useIpcOn('system.native_theme_updated', setSystemTheme)
  useEffect(() => {
    if (settedTheme !== 'system') return
    let isWanted = true
    ipcApi.request('system.get_native_theme').then(
      (answer) => isWanted && setSystemTheme(answer),
      (error: unknown) => logger.error('Failed to resolve system theme', error),
    )
    return () => {
      isWanted = false
    }
  }, [settedTheme])
  return systemTheme
}

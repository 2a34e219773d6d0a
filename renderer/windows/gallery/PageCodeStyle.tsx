// The gallery has no main process that knows settings.
import '@renderer/services/testing'

import { ThemeMode } from '@shared/data/preference'
import { type ReactNode, useMemo, useSyncExternalStore } from 'react'

import { CodeStyleProvider } from '@renderer/components/message/code/CodeStyleProvider'
import { ThemeContext } from '@renderer/shell/theme/ThemeProvider'

function followPage(listener: () => void) {
  const observer = new MutationObserver(listener)
  observer.observe(document.documentElement, { attributeFilter: ['class'] })
  return () => observer.disconnect()
}

/** Gives code the colours of the gallery's theme, which no setting knows of. */
export function PageCodeStyle({ children }: { children: ReactNode }) {
  const isDark = useSyncExternalStore(followPage, () => document.documentElement.classList.contains('dark'))
  const theme = useMemo(() => {
    const mode = isDark ? ThemeMode.dark : ThemeMode.light
    return { theme: mode, settedTheme: mode, toggleTheme() {}, setTheme() {} }
  }, [isDark])
  return (
    <ThemeContext value={theme}>
      <CodeStyleProvider>{children}</CodeStyleProvider>
    </ThemeContext>
  )
}

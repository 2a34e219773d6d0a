import { ThemeMode } from '@shared/data/preference'
import { createContext, useContext } from 'react'

export interface ThemeContextValue {
  /** What the window shows. */
  theme: ThemeMode
  /** What the user has chosen. */
  settedTheme: ThemeMode
  /** Goes on from light to dark to the system's. */
  toggleTheme: () => void
  setTheme: (mode: ThemeMode) => void
}

export const ThemeContext = createContext<ThemeContextValue>({
  theme: ThemeMode.system,
  settedTheme: ThemeMode.dark,
  toggleTheme: () => {},
  setTheme: () => {},
})

export const useTheme = (): ThemeContextValue => useContext(ThemeContext)

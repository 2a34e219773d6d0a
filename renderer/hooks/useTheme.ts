import { ThemeMode } from '@shared/data/preference'
import { createContext, useContext } from 'react'

export interface ThemeContextValue {
  /** The theme that the window shows. */
  theme: ThemeMode
  /** The theme that the user has chosen. */
  settedTheme: ThemeMode
  /** Switches to the next theme: from light to dark to that of the system. */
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

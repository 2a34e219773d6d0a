import { DefaultPreferences } from '@shared/data/preference'
import { createContext, type CSSProperties, type ReactNode, use, useEffect, useMemo, useState } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'
import { useTheme } from '@renderer/hooks/useTheme'
import { loggerService } from '@renderer/services/LoggerService'

import { loadTheme } from './highlight/grammars'
import { shikiStreamService } from './highlight/ShikiStreamService'
import type { HighlightChunkResult } from './highlight/types'

const logger = loggerService.withContext('CodeStyleProvider')

interface CodeStyle {
  activeShikiTheme: string
  isShikiThemeDark: boolean
  /** For the element around code; absent where the application's own surface fits. */
  frameStyle?: CSSProperties
  /** For the code editor. */
  activeCmTheme: 'light' | 'dark'
  /** HTML in which the code itself is escaped. */
  highlightCode: (code: string, language: string) => Promise<string>
  /** HTML that its user has to clean before showing it. */
  shikiMarkdownIt: (markdown: string) => Promise<string>
  highlightStreamingCode: (code: string, language: string, callerId: string) => Promise<HighlightChunkResult>
  cleanupTokenizers: (callerId: string) => void
}

/** What the code of a theme stands on. */
interface Paper {
  isDark: boolean
  style?: CSSProperties
}

export const CodeStyleContext = createContext<CodeStyle | undefined>(undefined)

/** The colours of code in a window, and the way to them. Stands directly inside the `ThemeProvider`. */
export function CodeStyleProvider({ children }: { children: ReactNode }) {
  const isPageDark = useTheme().theme === 'dark'
  const [lightTheme] = usePreference('chat.code.theme_light')
  const [darkTheme] = usePreference('chat.code.theme_dark')
  const theme = isPageDark ? darkTheme : lightTheme
  const paper = usePaper(theme)
  const value = useMemo(
    () => createCodeStyle(theme, paper ?? { isDark: isPageDark }),
    [theme, paper, isPageDark],
  )
  return <CodeStyleContext value={value}>{children}</CodeStyleContext>
}

/** The usual themes stand on the surfaces of the application. */
const USUAL_PAPERS: Readonly<Record<string, Paper>> = {
  [DefaultPreferences.default['chat.code.theme_light']]: { isDark: false },
  [DefaultPreferences.default['chat.code.theme_dark']]: { isDark: true },
}

/** Other themes bring their own ground: somebody may like dark code on a light page. */
function usePaper(theme: string): Paper | undefined {
  const [papers, setPapers] = useState(USUAL_PAPERS)
  const isKnown = Object.hasOwn(papers, theme)
  useEffect(() => {
    if (isKnown) return
    const keep = ({ registrations: [{ type, colors } = {}] }: Awaited<ReturnType<typeof loadTheme>>) => {
      const style = { background: colors?.['editor.background'], color: colors?.['editor.foreground'] }
      setPapers((known) => ({ ...known, [theme]: { isDark: type === 'dark', style } }))
    }
    loadTheme(theme).then(keep, (error: unknown) =>
      logger.warn(`Failed to load the code theme ${theme}`, error),
    )
  }, [isKnown, theme])
  return papers[theme]
}

export function useCodeStyle(): CodeStyle {
  const style = use(CodeStyleContext)
  if (!style) throw new Error('useCodeStyle must be used within a CodeStyleProvider')
  return style
}

/** The same for all themes, or each view of code would clean up twice when the theme changes. */
const cleanupTokenizers = (callerId: string) => shikiStreamService.cleanupTokenizers(callerId)

function createCodeStyle(theme: string, { isDark, style }: Paper): CodeStyle {
  const highlight = (code: string, language: string) =>
    shikiStreamService.highlightToElement(code, language, theme)
  return {
    activeShikiTheme: theme,
    isShikiThemeDark: isDark,
    frameStyle: style,
    activeCmTheme: isDark ? 'dark' : 'light',
    async highlightCode(code, language) {
      const [{ hastToHtml }, element] = await Promise.all([import('shiki/core'), highlight(code, language)])
      return hastToHtml(element)
    },
    async shikiMarkdownIt(markdown) {
      const { markdownToHtml } = await import('./highlight/markdownToHtml')
      return markdownToHtml(markdown, highlight)
    },
    highlightStreamingCode: (code, language, callerId) =>
      shikiStreamService.highlightStreamingCode(code, language, theme, callerId),
    cleanupTokenizers,
  }
}

import { ThemeMode } from '@shared/data/preference'
import type { Mermaid } from 'mermaid'
import { useEffect, useState } from 'react'

import { useTheme } from '@renderer/hooks/useTheme'

let loading: Promise<Mermaid> | undefined

/** Once for the window; after a failure the next one tries again. */
const loadMermaid = (): Promise<Mermaid> =>
  (loading ??= import('mermaid').then(
    (library) => library.default,
    (error) => {
      loading = undefined
      throw error
    },
  ))

interface MermaidState {
  mermaid?: Mermaid
  isLoading: boolean
  error?: string
  /** Rises whenever diagrams have to be drawn anew. */
  forceRenderKey: number
}

/** The library that draws Mermaid diagrams, set to the theme of the window. */
export function useMermaid(): MermaidState {
  const { theme } = useTheme()
  const [state, setState] = useState<MermaidState>({ isLoading: true, forceRenderKey: 0 })
  useEffect(() => {
    let isCurrent = true
    loadMermaid().then(
      (mermaid) => {
        if (!isCurrent) return
        mermaid.initialize({ startOnLoad: false, theme: theme === ThemeMode.dark ? 'dark' : 'default' })
        setState(({ forceRenderKey }) => ({
          mermaid,
          isLoading: false,
          forceRenderKey: forceRenderKey + 1,
        }))
      },
      (fault: unknown) => {
        if (!isCurrent) return
        const error = (fault instanceof Error && fault.message) || 'Failed to initialize Mermaid'
        setState((before) => ({ ...before, isLoading: false, error }))
      },
    )
    return () => void (isCurrent = false)
  }, [theme])
  return state
}

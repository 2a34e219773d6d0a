import { useCallback, useEffect, useRef, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

import { useCodeStyle } from './CodeStyleProvider'
import { LineHighlighter } from './highlight/LineHighlighter'
import type { TokenLine } from './highlight/types'

interface CodeHighlightOptions {
  rawLines: readonly string[]
  language: string
  /** Names this view to the highlighter. */
  callerId: string
}

/** The colours of a text's lines, as far as they were asked for. */
export function useCodeHighlight({ rawLines, language: named, callerId }: CodeHighlightOptions) {
  // Where numbers have commas, tables have semicolons, and the colours of columns would change within the numbers.
  const language = named.toLowerCase() === 'csv' && rawLines[0]?.includes(';') ? 'text' : named
  const { activeShikiTheme, highlightStreamingCode, cleanupTokenizers } = useCodeStyle()
  const [tokenLines, setTokenLines] = useState<TokenLine[]>([])
  const latest = useLatest({
    rawLines,
    highlight: (code: string) => highlightStreamingCode(code, language, callerId),
  })
  const [highlighter] = useState(
    () => new LineHighlighter((code) => latest.current.highlight(code), setTokenLines),
  )

  const resetHighlight = useCallback(() => {
    cleanupTokenizers(callerId)
    highlighter.reset()
  }, [cleanupTokenizers, callerId, highlighter])
  const look = `${activeShikiTheme} ${language}`
  const lastLook = useRef(look)
  useEffect(() => {
    if (lastLook.current !== look) resetHighlight()
    lastLook.current = look
  }, [look, resetHighlight])
  // The colours stay: a view in a hidden tab comes back as it was.
  useEffect(() => () => highlighter.stop(), [highlighter])
  useEffect(() => () => cleanupTokenizers(callerId), [cleanupTokenizers, callerId])

  const highlightLines = useCallback(
    (count?: number) => highlighter.highlightLines(rawLines, count),
    [highlighter, rawLines],
  )
  return { tokenLines, highlightLines, resetHighlight }
}

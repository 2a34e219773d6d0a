import { useEffect, useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('QuickAssistant')

/** What was copied when the window came onto the screen, until it is cleared. */
export function useClipboardText(showings: number) {
  const [text, setText] = useState('')
  useEffect(() => {
    if (showings === 0) return undefined
    const waiting = new AbortController()
    const { signal } = waiting
    const read = async () => {
      try {
        const copied = await navigator.clipboard.readText()
        if (!signal.aborted) setText(copied.trim())
      } catch (error) {
        logger.warn('Could not read what was copied', error)
      }
    }
    // Only the page with the focus may read it.
    if (document.hasFocus()) void read()
    else addEventListener('focus', () => void read(), { once: true, signal })
    return () => waiting.abort()
  }, [showings])
  return [text, () => setText('')] as const
}

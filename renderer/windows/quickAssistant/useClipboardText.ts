import { useEffect, useRef, useState } from 'react'

import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('QuickAssistant')

/** What was copied when the window came onto the screen, until it is cleared. */
export function useClipboardText() {
  const [text, setText] = useState('')
  const waiting = useRef<AbortController>(undefined)
  useEffect(() => () => waiting.current?.abort(), [])
  useIpcOn('quick_assistant.shown', () => {
    waiting.current?.abort()
    const { signal } = (waiting.current = new AbortController())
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
  })
  return [text, () => setText('')] as const
}

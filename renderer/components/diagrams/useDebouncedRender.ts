import { startTransition, useCallback, useEffect, useRef, useState } from 'react'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useDebouncedRender')

/** Puts a picture of the text into the container, unless `signal` says that a newer text has come meanwhile. */
export type RenderAction = (
  text: string,
  container: HTMLDivElement,
  signal: AbortSignal,
) => void | Promise<void>

interface DebouncedRenderOptions {
  /** How long the text must stay the same, in milliseconds. */
  debounceDelay?: number
  /** Nothing is drawn while it answers no. */
  shouldRender?: () => boolean
}

/** Draws a text whenever it has stopped changing, so that a growing one isn't drawn letter by letter. */
export function useDebouncedRender(
  value: string,
  render: RenderAction,
  { debounceDelay = 300, shouldRender }: DebouncedRenderOptions = {},
) {
  const containerRef = useRef<HTMLDivElement>(null)
  const [error, setError] = useState<string>()
  const [isLoading, setLoading] = useState(false)
  /** Ends what is scheduled or being drawn. */
  const current = useRef<AbortController>(undefined)
  /** What the container shows. A view in a hidden tab comes back as it was. */
  const drawn = useRef<{ text: string; render: RenderAction }>(undefined)
  const mayRender = useRef(shouldRender)
  useEffect(() => void (mayRender.current = shouldRender), [shouldRender])

  const clearError = useCallback(() => setError(undefined), [])

  const cancelRender = useCallback(() => {
    current.current?.abort()
    setLoading(false)
  }, [])

  const triggerRender = useCallback(
    (text: string) => {
      current.current?.abort()
      if (!text) {
        setLoading(false)
        setError(undefined)
        return
      }
      const controller = new AbortController()
      const { signal } = controller
      current.current = controller
      setLoading(true)

      const draw = async () => {
        if (mayRender.current?.() === false) return
        const container = containerRef.current
        if (!container) {
          logger.warn('Container element not available')
          return
        }
        let fault: string | undefined
        try {
          await render(text, container, signal)
        } catch (reason) {
          if (signal.aborted) return
          logger.error('Failed to render', reason as Error)
          fault = (reason instanceof Error && reason.message) || 'Unknown rendering error'
        }
        if (signal.aborted) return
        drawn.current = { text, render }
        setError(fault)
        setLoading(false)
      }
      const timer = setTimeout(() => void draw(), debounceDelay)
      signal.addEventListener('abort', () => clearTimeout(timer))
    },
    [render, debounceDelay],
  )

  useEffect(() => {
    if (drawn.current?.text === value && drawn.current.render === render) return
    startTransition(() => triggerRender(value))
    return () => current.current?.abort()
  }, [value, render, triggerRender])

  return { containerRef, error, isLoading, triggerRender, cancelRender, clearError, setLoading }
}

import { useCallback, useEffect, useRef, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'
import { isAbortError } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

import {
  localizeTranslateError,
  type OnTranslateResponse,
  translateText,
  type TranslateTarget,
} from './translateText'

interface UseTranslateOptions {
  onResponse?: OnTranslateResponse
  showErrorToast?: boolean
  errorPrefixI18nKey?: string
  loggerContext?: string
  rethrowError?: boolean
}

/** One translation at a time: a new one takes the place of the one before it. */
export function useTranslate(options: UseTranslateOptions = {}) {
  const latest = useLatest(options)
  const active = useRef<AbortController>(undefined)
  const [isTranslating, setIsTranslating] = useState(false)

  const stop = useCallback(() => {
    const controller = active.current
    active.current = undefined
    controller?.abort()
  }, [])
  useEffect(() => stop, [stop])

  const cancel = useCallback(() => {
    if (!active.current) return
    stop()
    setIsTranslating(false)
  }, [stop])

  const translate = useCallback(
    async (text: string, target: TranslateTarget): Promise<string | undefined> => {
      stop()
      const own = new AbortController()
      active.current = own
      setIsTranslating(true)
      const isActive = () => active.current === own
      const {
        onResponse,
        showErrorToast = true,
        errorPrefixI18nKey = 'translate.error.failed',
        loggerContext = 'useTranslate',
        rethrowError = false,
      } = latest.current
      try {
        const respond: OnTranslateResponse = (...response) => {
          if (isActive()) onResponse?.(...response)
        }
        const translation = await translateText(text, target, onResponse && respond, own.signal)
        return isActive() ? translation : undefined
      } catch (error) {
        if (!isActive() || isAbortError(error)) return undefined
        loggerService.withContext(loggerContext).error('Translation failed', error as Error)
        if (showErrorToast) {
          tellFailure(localizeTranslateError(error), errorPrefixI18nKey)
        }
        if (rethrowError) throw error
        return undefined
      } finally {
        if (isActive()) {
          active.current = undefined
          setIsTranslating(false)
        }
      }
    },
    [latest, stop],
  )
  return { translate, isTranslating, cancel }
}

import type { LangCode } from '@shared/data/preference'
import { useEffect, useEffectEvent, useRef, useState } from 'react'

import {
  determineTargetLanguage,
  translateText,
  useDetectLang,
  useLanguages,
} from '@renderer/components/translate'
import { useModelById } from '@renderer/hooks/models'
import { usePreference } from '@renderer/hooks/usePreference'
import { isAbortError } from '@renderer/services/errors'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('SelectionActionWindow')

interface Outcome {
  result: string
  lang?: LangCode
  isLoading: boolean
  error?: unknown
}

const BEGINNING: Outcome = { result: '', isLoading: true }

/** Translates the text as soon as it can, and anew whenever the person chooses another language. */
export function useSelectionTranslation(text: string, preferred: LangCode, alternative: LangCode) {
  const { status } = useLanguages()
  const [quickModel] = usePreference('feature.quick_assistant.model_id')
  const [chatModel] = usePreference('chat.default_model_id')
  // It may be asked in which language the text is.
  const { isLoading: isModelLoading } = useModelById(quickModel ?? chatModel)
  const isReady = status !== 'loading' && !isModelLoading
  const detect = useDetectLang()
  const [round, setRound] = useState(0)
  const attempt = [round, preferred, alternative].join(' ')
  const [{ of, ...outcome }, setOutcome] = useState({ of: '', ...BEGINNING })
  const active = useRef<AbortController>(undefined)

  const findTarget = useEffectEvent(async () => {
    const pair = [{ langCode: preferred }, { langCode: alternative }] as const
    // Who can't tell the language may still be able to translate.
    const langCode = await detect(text).catch((error: unknown) => {
      logger.warn('The language of the text was not found out', error)
      return 'unknown'
    })
    const target = determineTargetLanguage({ langCode }, pair[0], true, pair)
    return target.success ? target.language : pair[0]
  })

  useEffect(() => {
    if (!isReady) return
    const own = new AbortController()
    active.current = own
    const tell = (next: Outcome) => own.signal.aborted || setOutcome({ of: attempt, ...next })
    let shown: Pick<Outcome, 'result' | 'lang'> = BEGINNING
    findTarget()
      .then(async (target) => {
        const lang = target.langCode
        const hear = (result: string) => {
          shown = { result, lang }
          tell({ ...shown, isLoading: true })
        }
        return { result: await translateText(text, target, hear, own.signal), lang }
      })
      .then(
        (whole) => tell({ ...whole, isLoading: false }),
        (error: unknown) => {
          if (own.signal.aborted || isAbortError(error)) return
          logger.error('Translation failed', error)
          tell({ ...shown, isLoading: false, error })
        },
      )
    return () => own.abort()
  }, [isReady, attempt, text])

  return {
    ...(of === attempt ? outcome : BEGINNING),
    retry: () => setRound(round + 1),
    /** What has come stays. */
    stop() {
      active.current?.abort()
      setOutcome({ ...(of === attempt ? outcome : BEGINNING), of: attempt, isLoading: false })
    },
  }
}

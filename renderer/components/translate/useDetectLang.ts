import type { TranslateLangCode } from '@shared/data/preference'
import { useCallback, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { useDefaultModel } from '@renderer/hooks/models'
import { usePreference } from '@renderer/hooks/usePreference'
import { loggerService } from '@renderer/services/LoggerService'

import { detectWithMethod } from './detectLanguage'
import { useLanguages } from './useLanguages'

const logger = loggerService.withContext('useDetectLang')

const WHILE = { loading: 'while languages were loading', error: 'after languages failed to load' } as const

/** Tells the language of a text, as the user wants it found out. A failure is the caller's to show. */
export function useDetectLang(): (text: string) => Promise<TranslateLangCode> {
  const { t } = useTranslation()
  const [method] = usePreference('feature.translate.auto_detection_method')
  const { languages, status } = useLanguages()
  const { quickModel } = useDefaultModel()
  const hasTold = useRef(false)
  return useCallback(
    async (input) => {
      const text = input.trim()
      if (!text) return 'unknown'
      if (status !== 'ready' || !languages) {
        logger.warn(
          `useDetectLang invoked ${WHILE[status === 'error' ? 'error' : 'loading']}, returning UNKNOWN`,
        )
        return 'unknown'
      }
      if (languages.length === 0) {
        logger.error('useDetectLang invoked with an empty language list')
        if (!hasTold.current) toast.error(t('translate.error.languages_load_failed'))
        hasTold.current = true
        return 'unknown'
      }
      const codes = languages.map(({ langCode }) => langCode)
      const found = await detectWithMethod(text, method, codes, quickModel)
      logger.info(`Detected language: ${found}`)
      return found
    },
    [method, languages, status, quickModel, t],
  )
}

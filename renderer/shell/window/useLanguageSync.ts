import { useEffect } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'
import i18n, { resolveLanguage, setDateLocale } from '@renderer/i18n'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('useLanguageSync')

/** Lets texts and dates follow the language that the user chooses. */
export function useLanguageSync(): void {
  const [preferred] = usePreference('app.language')
  useEffect(() => {
    const language = resolveLanguage(preferred)
    setDateLocale(language)
    if (language === i18n.language) return
    i18n
      .changeLanguage(language)
      .catch((error: unknown) => logger.error(`Failed to change the language to ${language}`, error))
  }, [preferred])
}

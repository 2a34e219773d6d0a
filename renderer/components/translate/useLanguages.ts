import type { TranslateLangCode } from '@shared/data/preference'
import type { TranslateLanguage } from '@shared/data/translate'
import { useCallback, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { useQuery } from '@renderer/hooks/dataApi'
import { formatLanguage } from '@renderer/i18n/formats'

/** What is shown where no language is known; it isn't in the list. */
export const UNKNOWN_LANGUAGE = { langCode: 'unknown', value: 'Unknown', emoji: '🏳️' } as const

type DisplayLanguage = TranslateLanguage | typeof UNKNOWN_LANGUAGE

/** The languages that texts can be translated into, the person's own first. `enabled` false asks for nothing yet. */
export function useLanguages({ enabled = true }: { enabled?: boolean } = {}) {
  const { i18n, t } = useTranslation()
  const { data, error, refetch } = useQuery('/translate/languages', { enabled })
  const languages = useMemo(() => {
    const rankOf = ({ langCode }: TranslateLanguage) => (langCode === i18n.language.toLowerCase() ? 0 : 1)
    return data?.toSorted((a, b) => rankOf(a) - rankOf(b))
  }, [data, i18n.language])
  const status = error ? 'error' : languages ? 'ready' : 'loading'
  const getLanguage = useCallback(
    (code: TranslateLangCode) => languages?.find(({ langCode }) => langCode === code),
    [languages],
  )
  const getLabel = useCallback(
    (language: Pick<TranslateLanguage, 'langCode' | 'value' | 'emoji'> | null, withEmoji = true): string => {
      if (!language) return t('translate.unknown_language')
      const name = nameOf(language, i18n.language)
      return withEmoji && language.emoji ? `${language.emoji} ${name}` : name
    },
    [i18n.language, t],
  )
  return { languages, status, getLanguage, getLabel, refetch } as const
}

/**
 * In the window's language; as it is written where that is English, which leaves out needless countries, and where the
 * system knows no such language.
 */
function nameOf({ langCode, value }: Pick<TranslateLanguage, 'langCode' | 'value'>, locale: string): string {
  if (locale.startsWith('en')) return value
  try {
    return formatLanguage(withoutNeedlessCountry(langCode)) ?? value
  } catch {
    return value // Codes may be made up.
  }
}

/** "de" for "de-de", but "pt-PT"; the two kinds of Chinese are told apart by their letters. */
function withoutNeedlessCountry(langCode: string): string {
  const { language, script } = new Intl.Locale(langCode).maximize()
  return language === 'zh' ? `zh-${script}` : new Intl.Locale(langCode).minimize().toString()
}

export function useLanguageLabels() {
  const { getLanguage: find, getLabel: label } = useLanguages()
  const getLanguage = useCallback(
    (code?: TranslateLangCode): DisplayLanguage => (code && find(code)) || UNKNOWN_LANGUAGE,
    [find],
  )
  const getLabel = useCallback(
    (language: DisplayLanguage): string =>
      ('createdAt' in language ? label(language, false) : label(null, false)) || language.value,
    [label],
  )
  return { getLanguage, getLabel }
}

import i18n, { type BackendModule } from 'i18next'
import { initReactI18next } from 'react-i18next'

import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService } from '@renderer/services/PreferenceService'

import { defaultLanguage, matchLanguage } from '@shared/data/preference/languages'

import { setDateLocale } from './dateLocale'

export * from './dateLocale'
export * from '@shared/data/preference/languages'

const logger = loggerService.withContext('I18N')

/** Every pack in the folder, by language; each is loaded when it is first needed. */
const localeLoaders = new Map(
  Object.entries(import.meta.glob<{ default: object }>('./locales/*.json')).map(([file, load]) => [
    file.replace(/^.*\/|\.json$/g, ''),
    load,
  ]),
)

const packs: BackendModule = {
  type: 'backend',
  callbackApi: false,
  init() {},
  async read(language: string) {
    const load = localeLoaders.get(language)
    if (!load) throw new Error(`No locale pack for "${language}"`)
    return (await load()).default
  },
}

const LAST_LANGUAGE = 'language'

let started: Promise<void> | undefined

/**
 * Resolves when texts can be shown. Components then call `useTranslation`, everything else the translator that
 * this module exports:
 *
 *     i18n.t('common.save')
 */
export const initI18n = (): Promise<void> => (started ??= start())

async function start(): Promise<void> {
  // Nearly always it is still the language of the last start, so its texts don't wait for the answer.
  void localeLoaders.get(localStorage.getItem(LAST_LANGUAGE) ?? matchLanguage(navigator.language))?.()
  const lng = await getLanguage()
  setDateLocale(lng)
  // Screen readers choose their voice by it, so it names the language of the texts: not all are there in each.
  i18n.on('languageChanged', () => {
    const language = i18n.resolvedLanguage ?? defaultLanguage
    document.documentElement.lang = language
    localStorage.setItem(LAST_LANGUAGE, language)
  })
  await i18n
    .use(packs)
    .use(initReactI18next)
    .init({
      lng,
      // Every pack is whole, so one is enough.
      fallbackLng: (language: string) => (localeLoaders.has(language) ? [] : [defaultLanguage]),
      load: 'currentOnly',
      initAsync: false,
      interpolation: { escapeValue: false },
      react: { useSuspense: false },
      saveMissing: true,
      missingKeyHandler: (
        _languages,
        _namespace,
        key,
        _fallback,
        _isUpdate,
        options: { defaultValue?: unknown },
      ) => {
        if (options?.defaultValue === undefined) logger.error(`Missing key: ${key}`)
      },
    })
}

/** The user's choice, else the language of the system. */
async function getLanguage(): Promise<string> {
  return resolveLanguage(await preferenceService.get('app.language'))
}

export const resolveLanguage = (preferred: string | null): string =>
  preferred || matchLanguage(navigator.language)

/** "zh" for "zh-CN". */
export async function getLanguageCode(): Promise<string> {
  return (await getLanguage()).split('-')[0]!
}

export default i18n

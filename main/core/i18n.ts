import { app } from '@runtime'

import { application } from './application'
import enUS from './locales/en-US.json'

const SUPPORTED_LANGUAGES = [
  'en-US',
  'zh-CN',
  'zh-TW',
  'ja-JP',
  'ru-RU',
  'de-DE',
  'el-GR',
  'es-ES',
  'fr-FR',
  'pt-PT',
  'ro-RO',
  'vi-VN',
] as const
type AppLanguage = (typeof SUPPORTED_LANGUAGES)[number]

interface Texts {
  [key: string]: string | Texts
}
interface LanguagePack {
  translation: Texts
}

const DEFAULT_LANGUAGE = 'en-US'
const packs: Partial<Record<AppLanguage, LanguagePack>> = { 'en-US': enUS }

export function getAppLanguage(): AppLanguage {
  const chosen = application.getReady('PreferenceService')?.get('app.language')
  return chosen ?? asSupported(app.getLocale()) ?? DEFAULT_LANGUAGE
}

export function getI18n(language: string = getAppLanguage()): LanguagePack {
  return packs[language as AppLanguage] ?? enUS
}

/** The text of a key such as "dialog.save_file"; `{{name}}` in it stands for the parameter of that name. */
export function t(key: string, parameters?: Record<string, unknown>, language?: string): string {
  const text = lookUp(getI18n(language), key) ?? lookUp(enUS, key) ?? key
  if (!parameters) return text
  return text.replace(/\{\{ *(\w+) *\}\}/g, (placeholder, name: string) =>
    Object.hasOwn(parameters, name) ? String(parameters[name]) : placeholder,
  )
}

function lookUp({ translation }: LanguagePack, key: string): string | undefined {
  let found: string | Texts | undefined = translation
  for (const part of key.split('.')) {
    if (typeof found !== 'object' || !Object.hasOwn(found, part)) return undefined
    found = found[part]
  }
  return typeof found === 'string' ? found : undefined
}

const asSupported = (locale: string): AppLanguage | undefined =>
  SUPPORTED_LANGUAGES.find((language) => language === locale)

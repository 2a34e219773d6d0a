/// <reference types="vite/types/importMeta.d.ts" />

import { app } from '@runtime'
import type { AppLanguage } from '@shared/data/preference'
import { defaultLanguage, matchLanguage, matchRegion } from '@shared/data/preference/languages'

import { application } from './application'
import type enUS from './locales/en-US.json'

interface Texts {
  [key: string]: string | Texts
}
interface LanguagePack {
  translation: Texts
}

/**
 * The language packs as text, bundled because menus and notices can't wait for a file. They are parsed on first use,
 * since most starts need only one.
 */
const sources = import.meta.glob<string>('./locales/*.json', {
  eager: true,
  query: '?raw',
  import: 'default',
})
const packs = new Map<string, LanguagePack>()

export const getAppLanguage = (): AppLanguage =>
  application.getReady('PreferenceService')?.get('app.language') ?? matchLanguage(app.getLocale())

/** The user's own locale, even if the program isn't translated to that language: an Italian uses it in English. */
export function getOwnLocale(): string {
  const language = getAppLanguage()
  return language === defaultLanguage ? app.getLocale() : language
}

/** The locale for `Intl` formatters, the same as in pages. */
export const getDateLocale = (): string => matchRegion(getAppLanguage(), app.getLocale())

export function getI18n(language: string = getAppLanguage()): LanguagePack {
  const known = packs.get(language)
  if (known) return known
  const source = sources[`./locales/${language}.json`]
  if (source === undefined) return getI18n('en-US')
  const pack = JSON.parse(source) as LanguagePack
  packs.set(language, pack)
  return pack
}

/** Translations of the texts that the runtime itself puts into dialogs and notices. */
export const getDialogTexts = () => {
  const language = getAppLanguage()
  const { dialog } = getI18n(language).translation as (typeof enUS)['translation']
  return { ...dialog.words, language: getDateLocale() }
}

/** The text of a key such as "dialog.save_file"; `{{name}}` in it stands for the parameter of that name. */
export function t(key: string, parameters?: Record<string, unknown>, language?: string): string {
  const text = lookUp(getI18n(language), key) ?? lookUp(getI18n('en-US'), key) ?? key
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

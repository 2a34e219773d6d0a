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

/** Every pack in the folder: menus and notices can't wait for one. Most starts need a single one of them. */
const sources = import.meta.glob<string>('./locales/*.json', {
  eager: true,
  query: '?raw',
  import: 'default',
})
const packs = new Map<string, LanguagePack>()

export const getAppLanguage = (): AppLanguage =>
  application.getReady('PreferenceService')?.get('app.language') ?? matchLanguage(app.getLocale())

/** The person's own language, which need not be one that the program speaks: an Italian has it in English. */
export function getOwnLocale(): string {
  const language = getAppLanguage()
  return language === defaultLanguage ? app.getLocale() : language
}

/** For `Intl`, as pages have it. */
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

/** What the runtime itself writes into dialogs and notices. */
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

/// <reference types="vite/types/importMeta.d.ts" />

import { app } from '@runtime'
import type { AppLanguage } from '@shared/data/preference'
import { matchLanguage } from '@shared/data/preference/languages'

import { application } from './application'
import enUS from './locales/en-US.json'

interface Texts {
  [key: string]: string | Texts
}
interface LanguagePack {
  translation: Texts
}

/** Every pack in the folder. They are small, and menus and notices can't wait for one. */
const packs = new Map(
  Object.entries(import.meta.glob<LanguagePack>('./locales/*.json', { eager: true, import: 'default' })).map(
    ([file, pack]) => [file.replace(/^.*\/|\.json$/g, ''), pack],
  ),
)

export const getAppLanguage = (): AppLanguage =>
  application.getReady('PreferenceService')?.get('app.language') ?? matchLanguage(app.getLocale())

export function getI18n(language: string = getAppLanguage()): LanguagePack {
  return packs.get(language) ?? enUS
}

/** What the runtime itself writes into dialogs and notices. */
export const getDialogTexts = () => {
  const language = getAppLanguage()
  const { dialog } = getI18n(language).translation as (typeof enUS)['translation']
  return { ...dialog.words, language }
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

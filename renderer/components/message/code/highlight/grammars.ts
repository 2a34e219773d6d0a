import type { LanguageRegistration, ThemeRegistration } from 'shiki/core'

import { loggerService } from '@renderer/services/LoggerService'

import { loadOnce } from './loadOnce'

const logger = loggerService.withContext('ShikiGrammars')

export interface Loaded<Registration> {
  /** May differ from the name asked for. */
  name: string
  registrations: Registration[]
}

function remember<Value>(load: (name: string) => Promise<Value>): (name: string) => Promise<Value> {
  const loads = new Map<string, Promise<Value>>()
  return (name) => loadOnce(loads, name, () => load(name))
}

const PLAIN_TEXT: Loaded<LanguageRegistration> = { name: 'text', registrations: [] }

const loadKnownGrammar = remember(async (language): Promise<Loaded<LanguageRegistration>> => {
  const { bundledLanguages } = await import('shiki/langs')
  const name = language.toLowerCase() as keyof typeof bundledLanguages
  if (!Object.hasOwn(bundledLanguages, name)) return PLAIN_TEXT
  const { default: registrations } = await bundledLanguages[name]()
  return { name: registrations.at(-1)!.name, registrations }
})

/** A language by any of its names, with those that it holds; one that is not known, or can't be had now, is plain text. */
export const loadGrammar = (language: string): Promise<Loaded<LanguageRegistration>> =>
  loadKnownGrammar(language).catch((error: unknown) => {
    logger.warn(`Failed to load the grammar of ${language}`, error)
    return PLAIN_TEXT
  })

export const loadTheme = remember(async (theme): Promise<Loaded<ThemeRegistration>> => {
  const { bundledThemes } = await import('shiki/themes')
  const name = Object.hasOwn(bundledThemes, theme) ? (theme as keyof typeof bundledThemes) : 'one-light'
  const { default: registration } = await bundledThemes[name]()
  return { name, registrations: [name === 'github-dark' ? withReadableComments(registration) : registration] }
})

/** The usual theme of dark pages has comments too faint for many eyes. */
const withReadableComments = (theme: ThemeRegistration): ThemeRegistration => ({
  ...theme,
  tokenColors: theme.tokenColors?.map((rule) =>
    rule.scope?.includes('comment')
      ? { ...rule, settings: { ...rule.settings, foreground: '#9198a1' } }
      : rule,
  ),
})

import type { LanguageRegistration, ThemeRegistration } from 'shiki/core'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ShikiGrammars')

export interface Loaded<Registration> {
  /** May differ from the name asked for. */
  name: string
  registrations: Registration[]
}

const PLAIN: Loaded<LanguageRegistration> = { name: 'text', registrations: [] }

/** A language by any of its names, with those that it holds; one that is not known is plain text. */
export async function loadGrammar(language: string): Promise<Loaded<LanguageRegistration>> {
  const { bundledLanguages } = await import('shiki/langs')
  const name = language.toLowerCase()
  if (!Object.hasOwn(bundledLanguages, name)) return PLAIN
  try {
    const { default: registrations } = await bundledLanguages[name as keyof typeof bundledLanguages]()
    return { name: registrations.at(-1)!.name, registrations }
  } catch (error) {
    logger.warn(`Failed to load the grammar of ${name}`, error)
    return PLAIN
  }
}

export async function loadTheme(theme: string): Promise<Loaded<ThemeRegistration>> {
  const { bundledThemes } = await import('shiki/themes')
  const name = Object.hasOwn(bundledThemes, theme) ? (theme as keyof typeof bundledThemes) : 'one-light'
  const { default: registration } = await bundledThemes[name]()
  return { name, registrations: [registration] }
}

import type { Extension } from '@codemirror/state'

import { loggerService } from '@renderer/services/LoggerService'
import { codeLanguages } from '@shared/data/file/codeLanguages'

export { codeLanguages }

const logger = loggerService.withContext('CodeEditor')

const withoutDot = (extension: string) => extension.replace(/^\./, '')

/** Extensions that several languages claim, and who has them. */
const ownersOfExtensions: Readonly<Record<string, string>> = {
  md: 'Markdown',
  yml: 'YAML',
  yaml: 'YAML',
  html: 'HTML',
  sql: 'SQL',
  rs: 'Rust',
  txt: 'Text',
}

let languageByExtension: Map<string, string> | null = null

function buildExtensionTable(): Map<string, string> {
  const table = new Map<string, string>()
  for (const [language, { extensions }] of Object.entries(codeLanguages)) {
    for (const extension of extensions) {
      const key = withoutDot(extension).toLowerCase()
      if (!table.has(key)) table.set(key, language)
    }
  }
  return table
}

/** The language of a file by its ending; "text" without one, the ending itself when nothing else fits. */
export function getLanguageByFilePath(path: string | undefined): string {
  const extension = withoutDot(path?.split('.').at(-1) ?? '').toLowerCase()
  if (!extension) return 'text'
  languageByExtension ??= buildExtensionTable()
  return ownersOfExtensions[extension] ?? languageByExtension.get(extension) ?? extension
}

/** The main file ending of a language, with its dot. */
export function getExtensionByLanguage(language: string): string {
  const name = language.toLowerCase()
  const entries = Object.entries(codeLanguages)
  const entry =
    codeLanguages[language] ??
    entries.find(([key, { extensions }]) => key.toLowerCase() === name && extensions.length > 0)?.[1] ??
    entries.find(([, { aliases }]) => aliases?.some((alias) => alias.toLowerCase() === name))?.[1]
  return entry?.extensions[0] ?? `.${language}`
}

/** Names that models and users give to languages which the editor knows by another one. */
const customExtensions: Readonly<Record<string, string>> = { svg: 'xml', vab: 'vb', graphviz: 'dot' }

/** What the editor knows a language by: a file ending without its dot. */
export async function getNormalizedExtension(language: string, _config?: unknown): Promise<string> {
  const name = language.length > 1 ? withoutDot(language) : language
  return customExtensions[name.toLowerCase()] ?? withoutDot(getExtensionByLanguage(name))
}

const specialLanguages: Readonly<Record<string, () => Promise<Extension>>> = {
  dot: () => import('./diagramLanguages').then(({ dotLanguage }) => dotLanguage),
  mmd: () => import('./diagramLanguages').then(({ mermaidLanguage }) => mermaidLanguage),
}

async function loadFromPack(extension: string): Promise<Extension | undefined> {
  const { languages } = await import('@codemirror/language-data')
  const description =
    languages.find(({ extensions }) => extensions.includes(extension)) ??
    languages.find(({ alias }) => alias.includes(extension.toLowerCase()))
  return description?.load()
}

/** The highlighting of a language; nothing when the editor doesn't know it. Never fails. */
export async function loadLanguageExtension(
  language: string,
  config?: unknown,
): Promise<Extension | undefined> {
  const extension = await getNormalizedExtension(language, config)
  try {
    return await (specialLanguages[extension]?.() ?? loadFromPack(extension))
  } catch (error) {
    logger.debug(`Failed to load language ${language} (${extension})`, error)
    return undefined
  }
}

const linters: Readonly<Record<string, () => Promise<Extension>>> = {
  json: async () => {
    const [{ jsonParseLinter }, { linter }] = await Promise.all([
      import('@codemirror/lang-json'),
      import('@codemirror/lint'),
    ])
    return linter(jsonParseLinter())
  },
}

/** Marks mistakes while one types; only JSON has it. Never fails. */
export async function loadLinterExtension(
  language: string,
  config?: unknown,
): Promise<Extension | undefined> {
  const extension = await getNormalizedExtension(language, config)
  try {
    return await linters[extension]?.()
  } catch (error) {
    logger.debug(`Failed to load linter for ${language} (${extension})`, error)
    return undefined
  }
}

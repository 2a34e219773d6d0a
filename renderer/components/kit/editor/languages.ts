import type { Extension } from '@codemirror/state'

import { loggerService } from '@renderer/services/LoggerService'
import { codeLanguages } from '@shared/data/file/codeLanguages'

export { codeLanguages }

const logger = loggerService.withContext('CodeEditor')

const withoutDot = (extension: string) => extension.replace(/^\./, '')

/** File extensions that several languages claim, with the language that gets them. */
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

/** The language of a file by its extension: "text" without one, the extension itself when no language has it. */
export function getLanguageByFilePath(path: string | undefined): string {
  const extension = withoutDot(path?.split('.').at(-1) ?? '').toLowerCase()
  if (!extension) return 'text'
  languageByExtension ??= buildExtensionTable()
  return ownersOfExtensions[extension] ?? languageByExtension.get(extension) ?? extension
}

/** The main file extension of a language, with its dot. */
export function getExtensionByLanguage(language: string): string {
  const name = language.toLowerCase()
  const entries = Object.entries(codeLanguages)
  const entry =
    codeLanguages[language] ??
    entries.find(([key, { extensions }]) => key.toLowerCase() === name && extensions.length > 0)?.[1] ??
    entries.find(([, { aliases }]) => aliases?.some((alias) => alias.toLowerCase() === name))?.[1]
  return entry?.extensions[0] ?? `.${language}`
}

/** Aliases that models and users write for languages, with the name by which the editor knows them. */
const customExtensions: Readonly<Record<string, string>> = { svg: 'xml', vab: 'vb', graphviz: 'dot' }

/** The file extension, without its dot, by which the editor finds a language. */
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

/** Loads the syntax highlighting of a language; undefined if there is none. Never rejects. */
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

/** Loads the linter of a language; only JSON has one. Never rejects. */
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

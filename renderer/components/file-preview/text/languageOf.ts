import { bundledLanguages } from 'shiki/langs'

import { codeLanguages, getLanguageByFilePath } from '@renderer/components/kit'

import { getFilePreviewExtension, getFilePreviewFileName } from '../paths'

/** The name by which the highlighter knows the language of a file. */
export function languageOf(path: string): string {
  const language = getLanguageByFilePath(getFilePreviewFileName(path))
  const { aliases = [], extensions = [] } = codeLanguages[language] ?? {}
  const names = [
    language,
    ...aliases,
    getFilePreviewExtension(path),
    ...extensions.map((ext) => ext.slice(1)),
  ]
  return (
    names.map((name) => name.toLowerCase()).find((name) => Object.hasOwn(bundledLanguages, name)) ?? 'text'
  )
}

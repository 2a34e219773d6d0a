import type { Formula } from '@shared/markdown/formulas'
import { useSyncExternalStore } from 'react'

import { previewMarkdown } from './source/markdownToPlainText'
import { cleanMarkdownContent } from './source/plainText'

let writeFormula: ((formula: Formula) => string) | undefined
const listeners = new Set<() => void>()

const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Heavy, with the typesetting of formulas; most lists show none. */
async function loadFormulas(): Promise<void> {
  const { formulaToSigns } = await import('./source/formulaToSigns')
  writeFormula = formulaToSigns
  for (const listener of listeners) listener()
}

/** Reads a text with its formulas in letters and signs, as soon as these can be written. */
function useFormulasInSigns(read: (markdown: string, write: typeof writeFormula) => string) {
  const write = useSyncExternalStore(subscribe, () => writeFormula)
  return (markdown: string): string => {
    if (!write && /\$|\\[([]/.test(markdown)) void loadFormulas()
    return read(markdown, write)
  }
}

/** A message on one line, for cards and lists. */
export const usePreview = () => useFormulasInSigns(previewMarkdown)

/** What a source says. */
export const usePlainText = () => useFormulasInSigns(cleanMarkdownContent)

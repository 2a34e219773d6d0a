import type { Formula } from '@shared/markdown/formulas'
import { useSyncExternalStore } from 'react'

import { previewMarkdown } from './source/markdownToPlainText'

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

/** A message on one line, for cards and lists. Its formulas are read in letters and signs as soon as these can be written. */
export function usePreview(): (markdown: string) => string {
  const write = useSyncExternalStore(subscribe, () => writeFormula)
  return (markdown) => {
    if (!write && /\$|\\[([]/.test(markdown)) void loadFormulas()
    return previewMarkdown(markdown, write)
  }
}

import { foldText } from './foldText.ts'

/** Tells of each entry of a list whether every word of what is searched for stands somewhere in its texts. */
export function searchFor(search: string): (...texts: (string | null | undefined)[]) => boolean {
  const words = foldText(search).split(/\s+/).filter(Boolean)
  return (...texts) => {
    if (words.length === 0) return true
    const text = foldText(texts.join(' '))
    return words.every((word) => text.includes(word))
  }
}

import { escapePattern } from '../../utils/escapePattern.ts'

/** Phrases stand in quotes, whose closing one may be missing; a quote inside a word is part of it. */
const TOKEN = /"([^"]*)"?|'([^']*)'?|(\S+)/g

/** What a text must contain to be found, in lower case: `deep "Neural Net"` asks for "deep" and "neural net". */
export function splitKeywordsToTerms(keywords: string): string[] {
  return [...keywords.matchAll(TOKEN)]
    .map(([, doubleQuoted, singleQuoted, word]) => (doubleQuoted ?? singleQuoted ?? word ?? '').trim())
    .filter(Boolean)
    .map(toLowerCase)
}

/** The lower case of "İ" is two characters, which no text holds. */
const toLowerCase = (term: string): string => term.normalize().toLowerCase().replaceAll('i\u0307', 'İ')

/** A pattern for a term. Some systems write a letter and its accents as signs of their own, and so do texts from there. */
export const termPattern = (term: string): string =>
  Array.from(term, (letter) => {
    const apart = letter.normalize('NFD')
    return apart === letter ? escapePattern(letter) : `(?:${letter}|${apart})`
  }).join('')

import { blankOut, codeRanges, findRanges, replaceRanges } from './ranges.ts'

/**
 * Options for footnotes in HTML: a line above them instead of an English heading, and no links back, which lead nowhere
 * on paper.
 */
export const PLAIN_FOOTNOTES = {
  footnoteLabel: ' ',
  footnoteLabelTagName: 'hr',
  footnoteLabelProperties: {},
  footnoteBackContent: () => '',
}

/**
 * Renames footnotes whose names are taken. Each answer numbers its own from 1, and in one document all would refer to
 * those of the first.
 */
export function renameFootnotes(text: string, taken: Set<string>): string {
  const rename = createFootnoteNames(taken)
  const marks = findRanges(blankOut(text, codeRanges(text)), /\[\^[^\]\s]+\]/g)
  return replaceRanges(text, marks, (mark) => `[^${rename(mark.slice(2, -1))}]`)
}

/** Gives each footnote of one text an unused name, its own if possible. */
function createFootnoteNames(taken: Set<string>): (name: string) => string {
  const names = new Map<string, string>()
  return (name) => {
    let own = names.get(name) ?? name
    if (!names.has(name)) {
      for (let count = 2; taken.has(own); count++)
        own = /^\d+$/.test(name) ? `${Number(own) + 1}` : `${name}-${count}`
      names.set(name, own)
      taken.add(own)
    }
    return own
  }
}

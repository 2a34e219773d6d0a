import type { NoteSearchOptions, NotesSearchMatch } from '@shared/ipc/notes'

import { escapePattern } from '../../shared/utils/escapePattern.ts'
import { foldText } from '../../shared/utils/foldText.ts'
import { searchPattern } from '../../shared/utils/searchPattern.ts'

/** How notes are searched and ranked; without any access to the disk. */

const CONTEXT_BEFORE = 2
/** A page needs the line only to find it again. */
const LONGEST_LINE = 1000
const DAY_MS = 24 * 60 * 60 * 1000

/** Where plain words stand, for every program that looks for them. */
export const toPlainPattern = (words: string, caseSensitive: boolean): string =>
  (caseSensitive ? escapePattern : searchPattern)(words)

/** Nothing for a pattern that is none. */
export function toPattern(
  keyword: string,
  { useRegex, caseSensitive }: Pick<NoteSearchOptions, 'useRegex' | 'caseSensitive'>,
): RegExp | undefined {
  try {
    return new RegExp(useRegex ? keyword : toPlainPattern(keyword, caseSensitive), caseSensitive ? 'g' : 'gi')
  } catch {
    return undefined
  }
}

export function matchesName(name: string, keyword: string, caseSensitive: boolean): boolean {
  return caseSensitive
    ? name.normalize().includes(keyword.normalize())
    : foldText(name).includes(foldText(keyword))
}

type Visit = (lineNumber: number, line: string, start: number, end: number) => void

/** Answers how many matches there are, up to the limit. A match without any letter is none. */
function visitMatches(text: string, pattern: RegExp, limit: number, visit?: Visit): number {
  let found = 0
  let lineNumber = 0
  for (const line of text.split('\n')) {
    lineNumber += 1
    pattern.lastIndex = 0
    for (let match = pattern.exec(line); match; match = pattern.exec(line)) {
      if (!match[0]) {
        pattern.lastIndex += 1
        continue
      }
      visit?.(lineNumber, line, match.index, match.index + match[0].length)
      found += 1
      if (found === limit) return found
    }
  }
  return found
}

/** More matches than these make no note any better. */
const COUNTED_MATCHES = 25

/** Enough of them to rank the note. */
export function countMatches(
  text: string,
  pattern: RegExp,
  { useRegex, maxMatchesPerFile }: Pick<NoteSearchOptions, 'useRegex' | 'maxMatchesPerFile'>,
): number {
  const limit = Math.min(maxMatchesPerFile, COUNTED_MATCHES)
  if (useRegex) return visitMatches(text, pattern, limit)
  // Plain words stand within a line, wherever lines end.
  let found = 0
  pattern.lastIndex = 0
  while (found < limit && pattern.test(text)) found += 1
  return found
}

export function findMatches(
  text: string,
  pattern: RegExp,
  { maxMatchesPerFile, contextLength }: Pick<NoteSearchOptions, 'maxMatchesPerFile' | 'contextLength'>,
): NotesSearchMatch[] {
  const matches: NotesSearchMatch[] = []
  visitMatches(text, pattern, maxMatchesPerFile, (lineNumber, line, start, end) => {
    const before = Math.min(CONTEXT_BEFORE, start)
    const prefix = start > before ? '...' : ''
    const matchStart = before + prefix.length
    matches.push({
      lineNumber,
      lineContent: line.slice(0, LONGEST_LINE),
      context: prefix + line.slice(start - before, end + contextLength),
      matchStart,
      matchEnd: matchStart + end - start,
    })
  })
  return matches
}

interface Ranked {
  name: string
  /** In milliseconds. */
  updatedAt: number
}

export function calculateRelevanceScore(
  { name, updatedAt }: Ranked,
  keyword: string,
  matchCount: number,
  now = Date.now(),
): number {
  const [own, wanted] = [foldText(name), foldText(keyword)]
  const nameBonus = own === wanted ? 200 : own.includes(wanted) ? 100 : 0
  const recency = Math.max(0, 10 - (now - updatedAt) / DAY_MS)
  return nameBonus + 2 * Math.min(matchCount, COUNTED_MATCHES) + recency
}

import { and, or, type SQL, sql } from 'drizzle-orm'
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'

import type { DbOrTx } from '../../db/DbService'
import { containsText } from '../database'

/** The full-text index knows every sequence of three characters. */
const INDEXED_LENGTH = 3
/** More terms don't narrow the search any further; the texts are tested for all. */
const MAX_CONDITIONS = 10

const isIndexed = (term: string): boolean => Array.from(term).length >= INDEXED_LENGTH

/** What to ask the index for, if anything, and the terms that it doesn't know. */
export function splitForIndex(terms: readonly string[]): { indexQuery?: string; others: string[] } {
  const phrases = terms.filter(isIndexed).slice(0, MAX_CONDITIONS)
  return {
    indexQuery: phrases.map((term) => `"${term.replaceAll('"', '""')}"`).join(' ') || undefined,
    others: terms.filter((term) => !isIndexed(term)),
  }
}

/** Lets through every text that holds the terms, and hardly any other. */
export function mayHoldAll(db: DbOrTx, column: SQLiteColumn, terms: readonly string[]): SQL | undefined {
  return and(
    ...terms
      .slice(0, MAX_CONDITIONS)
      .map((term) => (isIndexed(term) ? containsText(db, column, term) : containsShort(column, term))),
  )
}

/**
 * Short terms are looked for in all messages, which only SQLite's own LIKE does fast enough. It folds the case of
 * A to Z alone, so it gets the other letters in each case.
 */
function containsShort(column: SQLiteColumn, term: string): SQL | undefined {
  const spellings = Array.from(term).reduce<string[]>(
    (beginnings, character) =>
      beginnings.flatMap((beginning) => casesOf(character).map((one) => beginning + one)),
    [''],
  )
  return or(
    ...spellings.map((spelling) => {
      const pattern = `%${spelling.replace(/[\\%_]/g, String.raw`\$&`)}%`
      return sql`${column} like ${pattern} escape '\\'`
    }),
  )
}

const casesOf = (character: string): string[] =>
  character < '\x80'
    ? [character]
    : [...new Set([character, character.toUpperCase(), character.toLowerCase()])]

import { isPlain, spellingsOfTerm } from '@shared/data/search'
import { accentedForms, moveTone, TONED_PAIR } from '@shared/utils/searchPattern'
import { toKatakana } from '@shared/utils/widths'
import { and, or, type SQL, sql } from 'drizzle-orm'
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'

import { containsText } from '../db/dataSource'
import type { DbOrTx } from '../db/DbService'

/** The full-text index knows every sequence of three characters. */
const INDEXED_LENGTH = 3
/** More terms don't narrow the search any further; the texts are tested for all. */
const MAX_CONDITIONS = 10

const isIndexed = (term: string): boolean => Array.from(term).length >= INDEXED_LENGTH

/** A short term that begins more sequences than this is too common to be looked up. */
const MAX_SEQUENCES = 200

interface IndexSearch {
  /** Of each list one phrase must occur; a term of an empty list occurs nowhere. */
  phrases: string[][]
  /** The terms that the index can't tell of. */
  others: string[]
}

export function splitForIndex(db: DbOrTx, index: string, terms: readonly string[]): IndexSearch {
  const search: IndexSearch = { phrases: [], others: [] }
  for (const term of terms.slice(0, MAX_CONDITIONS)) {
    const phrases = isIndexed(term)
      ? addAccents(db, index, spellingsOfTerm(term).filter(isIndexed))
      : findSequences(db, index, term)
    if (phrases) search.phrases.push(phrases)
    else search.others.push(term)
  }
  return search
}

export function toIndexQuery(phrases: readonly string[][]): string {
  const quoted = (phrase: string) => `"${phrase.replaceAll('"', '""')}"`
  return phrases.map((alternatives) => `(${alternatives.map(quoted).join(' OR ')})`).join(' AND ')
}

/** With the accents that people leave out where they search: letter by letter, as far as the index holds such sequences. */
function addAccents(db: DbOrTx, index: string, spellings: readonly string[]): string[] {
  const lastSequence = (text: string) => Array.from(text).slice(-INDEXED_LENGTH).join('')
  const keepIndexed = (texts: readonly string[]) => {
    const sequences = JSON.stringify([...new Set(texts.map(lastSequence))])
    const rows = db.all<{ value: string }>(sql`
      select value from json_each(${sequences}) where exists (
        select 1 from ${sql.identifier(`${index}_terms`)}
        where term >= value and term < value || ${'\u{10ffff}'})`)
    const indexed = new Set(rows.map(({ value }) => value))
    return texts.filter((text) => indexed.has(lastSequence(text)))
  }
  const marks = keepIndexed(ACCENTS)
  const formsOfLetter = (letter: string): string[] => {
    if (!isPlain(letter)) return [letter]
    const accented = new Set(accentedForms(letter).toLowerCase())
    return [letter, ...accented, ...(accented.size ? marks.map((mark) => letter + mark) : [])]
  }
  const found = spellings.flatMap((spelling) => {
    let beginnings = ['']
    for (const letter of spelling.replaceAll('ς', 'σ')) {
      const forms = formsOfLetter(letter)
      const longer = beginnings.flatMap((beginning) => forms.map((form) => beginning + form))
      beginnings = keepIndexed(longer).slice(0, MAX_SEQUENCES)
    }
    return beginnings
  })
  return [...new Set([...spellings, ...found])]
}

/** Those that some systems write as signs of their own. */
const ACCENTS = Array.from({ length: 0x70 }, (_, at) => String.fromCharCode(0x300 + at))

/** The indexed sequences that begin with a short term. */
function findSequences(db: DbOrTx, index: string, term: string): string[] | undefined {
  // Letters are so few that the sequences that begin with two of them fill half the index.
  if (isAscii(term)) return undefined
  const sequences: string[] = []
  for (const letters of spellingsOf(term)) {
    const spelling = Array.from(letters).slice(0, INDEXED_LENGTH).join('')
    let from = spelling
    for (;;) {
      const next = db.get<{ term: string } | undefined>(sql`
        select term from ${sql.identifier(`${index}_terms`)}
        where term >= ${from} and term < ${`${spelling}\u{10ffff}`} limit 1`)
      if (!next) break
      if (sequences.push(next.term) > MAX_SEQUENCES) return undefined
      from = `${next.term} ` // Comes right after it.
    }
  }
  return sequences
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
 * The same for short terms in all messages there are. Accents that a term lacks would make it a hundred times as slow, so
 * letters of English are found as they are.
 */
export const mayHoldShort = (column: SQLiteColumn, terms: readonly string[]): SQL | undefined =>
  and(
    ...terms
      .slice(0, MAX_CONDITIONS)
      .map((term) =>
        isAscii(term)
          ? sql`${column} like ${`%${term.replace(/[\\%_]/g, String.raw`\$&`)}%`} escape '\\'`
          : containsShort(column, term),
      ),
  )

/** By SQLite's own operators, which are the fastest. */
function containsShort(column: SQLiteColumn, term: string): SQL | undefined {
  const patterns = new Set(spellingsOf(term).map((spelling) => Array.from(spelling, patternOf).join('')))
  return or(...[...patterns].map((pattern) => sql`${column} glob ${`*${pattern}*`}`))
}

/** For GLOB, which knows neither letter case nor accents. Few people type those into a search: "do" is in "màu đỏ". */
function patternOf(character: string): string {
  const small = character.toLowerCase()
  const forms = isPlain(character) ? accentedForms(small) : ''
  if (forms || (isAscii(small) && small !== small.toUpperCase()))
    return `[${small}${small.toUpperCase()}${forms}]`
  return /[*?[]/.test(character) ? `[${character}]` : character
}

const spellingsOf = (term: string): string[] =>
  [...new Set([term, toKatakana(term), term.replaceAll(TONED_PAIR, moveTone)])].flatMap(casesOfTerm)

const casesOfTerm = (term: string): string[] =>
  Array.from(term).reduce<string[]>(
    (beginnings, character) =>
      beginnings.flatMap((beginning) => casesOf(character).map((one) => beginning + one)),
    [''],
  )

/** With accents as part of their letters, and as signs of their own, which is how some systems write them. */
const formsOf = (text: string): string[] => [...new Set([text, text.normalize('NFD')])]

/** The index keeps small letters, and one for all forms of a letter: "µ" as the Greek "μ", "ς" as "σ". */
function casesOf(character: string): string[] {
  if (/['‘’ʼ]/.test(character)) return ["'", '’']
  if (isAscii(character)) return [character.toLowerCase()]
  const capital = character.toUpperCase()
  const cases = [character, capital, character.toLowerCase(), capital.toLowerCase()]
  return [...new Set(cases.flatMap(formsOf))]
}

const isAscii = (text: string): boolean => /^[\0-\x7f]*$/.test(text)

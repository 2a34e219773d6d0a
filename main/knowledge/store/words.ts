import { VOWEL_SIGNS } from '../../../shared/utils/foldText.ts'
import { isVietnamese, moveTone, TONED_PAIR } from '../../../shared/utils/searchPattern.ts'
import { toKatakana } from '../../../shared/utils/widths.ts'

/**
 * Chinese, Japanese and their like write no blanks between words, so their texts are indexed as pairs of signs, and
 * asked for in the same way. Korean has blanks, but its words change at their ends; pairs find them all the same.
 */
const UNSEGMENTED_SCRIPTS = ['Han', 'Hiragana', 'Katakana', 'Hangul', 'Thai', 'Lao', 'Khmer', 'Myanmar']
  .map((script) => String.raw`\p{scx=${script}}`)
  .join('')
const UNSEGMENTED = new RegExp(`(?:(?=[\\p{L}\\p{M}\\p{N}])[${UNSEGMENTED_SCRIPTS}])+`, 'gu')
const WORD = /[\p{L}\p{N}\p{M}\p{Co}]+/gu

/**
 * The index itself takes accents from Latin letters alone. Arabic and Hebrew are kept as most people write them, without vowel
 * signs and hamzas. In Greek the accent wanders within a word: "συνέντευξη", "συνεντεύξεις". Russians write "е" for "ё".
 */
const PLAIN_FORMS: readonly (readonly [run: RegExp, marks: RegExp])[] = [
  [/[\u0590-\u06ff]+/g, new RegExp(`[${VOWEL_SIGNS}]`, 'g')],
  [/[\u0370-\u03ff\u1f00-\u1fff][\u0300-\u036f\u0370-\u03ff\u1f00-\u1fff]*/g, /[\u0300-\u036f]/g],
  [/[Ёё]|[Ее]\u0308/g, /\u0308/g],
]
/**
 * Vietnamese leave out the bar of "đ" with the accents; to the index it is none. In capitals, the Turkish "ı" is the "I" of others:
 * "IŞIK" and "ışık".
 */
const withoutMarks = (text: string): string =>
  PLAIN_FORMS.reduce(
    (plain, [run, marks]) => plain.replace(run, (part) => part.normalize('NFD').replace(marks, '')),
    text.replace(/đ/gi, 'd').replaceAll('ı', 'i'),
  )

/** What of a long question is asked for. */
const MAX_MATCH_TERMS = 64

/** A text as the full-text index takes it. The last sign of a run stands by itself, too, so that it can be asked for. */
export const toIndexText = (text: string): string =>
  withoutMarks(text.normalize('NFKC')).replace(
    UNSEGMENTED,
    (run) => ` ${[...pairsOf(run), Array.from(run).at(-1)].join(' ')} `,
  )

export interface QueryTerm {
  text: string
  /** A single sign begins the pairs that it stands in. */
  isPrefix: boolean
  /** With its marks, as older indexes hold it; or in katakana, as texts have it: "たくしー" asks for "タクシー". */
  written?: string
  /** Words change at their ends: what begins so is found, too. Not for short words, which begin too many others. */
  beginning?: string
  /** Longer words of the index that hold it, such as "mietvertrag" for "vertrag". */
  compounds?: readonly string[]
}

const MIN_CHANGING_WORD = 5
const MIN_BEGINNING = 4
const ENDING = 2

/** The words of a question, each once; empty for one without letters and digits. */
export function extractMatchTerms(query: string): QueryTerm[] {
  const terms = new Map<string, QueryTerm>()
  const add = (text: string, written?: string) => {
    if (!terms.has(text)) terms.set(text, { text, written, isPrefix: false })
  }
  const addWord = (word: string) => {
    const text = withoutMarks(word)
    if (!text || terms.has(text)) return
    const written = text === word ? undefined : word
    terms.set(text, { text, written, isPrefix: false, beginning: beginningOf(text) })
  }
  for (const [token] of query.normalize('NFKC').toLowerCase().matchAll(WORD)) {
    let end = 0
    for (const { 0: run, index } of token.matchAll(UNSEGMENTED)) {
      if (index > end) addWord(token.slice(end, index))
      end = index + run.length
      const signs = Array.from(run)
      if (signs.length === 1) terms.set(run, { text: run, isPrefix: true })
      else for (const pair of pairsOf(run)) add(pair, isHiragana(run) ? toKatakana(pair) : undefined)
    }
    if (end < token.length) addWord(token.slice(end))
  }
  return [...terms.values()].slice(0, MAX_MATCH_TERMS)
}

const isHiragana = (run: string): boolean => /^[ぁ-ゖゝゞー]+$/.test(run)

/**
 * How much of a Vietnamese question a text has with its tones, from 0 to 1. The index knows none, but "bán thải" is something else
 * than "bạn" and "thai". Who writes without them means the same.
 */
export function measureTones(question: string, text: string): number {
  const wanted = isVietnamese(question) ? readWords(question).filter((word) => foldMarks(word) !== word) : []
  if (wanted.length === 0) return 1
  const words = new Set(readWords(text))
  const writingsOf = (word: string) => [word, word.replaceAll(TONED_PAIR, moveTone), foldMarks(word)]
  return wanted.filter((word) => writingsOf(word).some((one) => words.has(one))).length / wanted.length
}

const readWords = (text: string): string[] => text.normalize('NFKC').toLowerCase().match(WORD) ?? []

/** Of letters, digits and marks alone, so that quotes are all it takes. */
export const toFtsMatchQuery = (terms: readonly QueryTerm[]): string =>
  terms
    .flatMap(({ text, isPrefix, written, beginning, compounds = [] }) => [
      `"${text}"${isPrefix ? '*' : ''}`,
      ...(written ? [`"${written}"`] : []),
      ...[beginning ?? [], (written && beginningOf(written)) ?? [], compounds]
        .flat()
        .map((part) => `"${part}"*`),
    ])
    .join(' OR ')

/** As the index keeps words: Latin letters without their marks, those of other scripts with them. */
export const foldMarks = (word: string): string =>
  word
    .normalize('NFD')
    .replace(/(?<=\p{Script=Latin})\p{M}+/gu, '')
    .normalize('NFC')

/** What is left of a question that the full-text index can't serve, such as "->". */
export const extractFtsTokens = (query: string): string[] => query.trim().split(/\s+/).filter(Boolean)

/** Anywhere in the text; with the backslash as escape character. */
export const toFtsLikePattern = (term: string): string => `%${term.replace(/[\\%_]/g, String.raw`\$&`)}%`

function beginningOf(word: string): string | undefined {
  const letters = Array.from(word)
  if (letters.length < MIN_CHANGING_WORD || /\p{N}/u.test(word)) return undefined
  return letters.slice(0, Math.max(MIN_BEGINNING, letters.length - ENDING)).join('')
}

function pairsOf(run: string): string[] {
  const signs = Array.from(run)
  return signs.slice(1).map((sign, index) => signs[index]! + sign)
}

import { foldText } from '../../utils/foldText'

/** Ranking of models and providers in every search box: lower is better, null is no match. */
export interface SearchField {
  readonly value?: string
  /** 0 ranks highest. */
  weight: number
  /** Whether initials and gaps may match: "g4m" finds "GPT-4o mini". */
  allowAbbreviation: boolean
}

/** Removes spaces and punctuation, so that "GPT-4o mini" and "gpt4omini" match. */
const normalizeSegment = (text: string) => foldText(text).replace(/[^\p{L}\p{N}]+/gu, '')

/** "Claude Sonnet 4" → "cs4" */
const tokenInitials = (text: string) =>
  foldText(text)
    .split(/[^\p{L}\p{N}]+/u)
    .map((token) => token.charAt(0))
    .join('')

interface SearchForms {
  weight: number
  allowAbbreviation: boolean
  lower: string
  segment: string
  initials: string
}

/**
 * Cache of the prepared texts of each list of fields, which stays the same object while the user types. The
 * highest-ranking fields come first.
 */
const formsByFields = new WeakMap<readonly SearchField[], readonly SearchForms[]>()

function formsOf(fields: readonly SearchField[]): readonly SearchForms[] {
  let forms = formsByFields.get(fields)
  if (!forms) {
    forms = fields
      .map(({ value = '', weight, allowAbbreviation }) => ({
        weight,
        allowAbbreviation,
        lower: foldText(value),
        segment: normalizeSegment(value),
        initials: tokenInitials(value),
      }))
      .filter(({ segment }) => segment)
      .sort((a, b) => a.weight - b.weight)
      // The id of a service is often its name as well, so a repeated text is dropped.
      .filter(({ lower, allowAbbreviation }, index, all) => {
        const first = all.findIndex((form) => form.lower === lower)
        return first === index || (allowAbbreviation && !all[first]!.allowAbbreviation)
      })
    formsByFields.set(fields, forms)
  }
  return forms
}

/** Length of the part of a text that contains the keyword's characters in order; null when they don't occur. */
function getOrderedCharacterMatchSpan(keyword: string, text: string): number | null {
  let matched = 0
  let start = 0
  for (let index = 0; index < text.length && matched < keyword.length; index++) {
    if (text[index] !== keyword[matched]) continue
    if (matched === 0) start = index
    matched++
    if (matched === keyword.length) return index - start + 1
  }
  return null
}

interface Keyword {
  lower: string
  segment: string
}

/** Cache of the latest query, because it is compared with thousands of entries. */
let typed: { text: string; keywords: readonly Keyword[] } = { text: '', keywords: [] }

const splitWords = (text: string) => foldText(text).split(/\s+/).filter(Boolean)

function takeApart(text: string): readonly Keyword[] {
  if (typed.text !== text) {
    typed = {
      text,
      keywords: splitWords(text).map((lower) => ({ lower, segment: normalizeSegment(lower) })),
    }
  }
  return typed.keywords
}

function getKeywordMatchScore(keyword: Keyword, fields: readonly SearchForms[]): number | null {
  if (!keyword.segment) return null
  let best = Infinity
  for (const { weight, allowAbbreviation, lower, segment, initials } of fields) {
    const base = weight * 100
    // Neither this field nor the next ones can improve the score any more.
    if (best <= base) break
    let position = lower.indexOf(keyword.lower)
    if (position >= 0) best = Math.min(best, base + position)
    if (best <= base + 1000) continue
    position = segment.indexOf(keyword.segment)
    if (position >= 0) best = Math.min(best, base + 1000 + position)
    if (!allowAbbreviation || best <= base + 1500) continue
    position = initials.indexOf(keyword.segment)
    if (position >= 0) best = Math.min(best, base + 1500 + position)
    if (best <= base + 2000) continue
    const span = getOrderedCharacterMatchSpan(keyword.segment, segment)
    if (span !== null) best = Math.min(best, base + 2000 + span)
  }
  return best === Infinity ? null : best
}

/** Score of an entry for a query; null unless every keyword matches some field. */
export function getSearchMatchScore(keywords: string, fields: readonly SearchField[]): number | null {
  let total = 0
  const forms = formsOf(fields)
  for (const keyword of takeApart(keywords)) {
    const score = getKeywordMatchScore(keyword, forms)
    if (score === null) return null
    total += score
  }
  return total
}

interface Find {
  text: string
  matches: ReadonlyMap<object, number>
}

const finds = new WeakMap<readonly object[], readonly Find[]>()

/**
 * Finds the matching entries, in their order, with their scores. Always pass the same list object and the same fields:
 * then each further character only searches the previous matches.
 */
export function findMatches<Entry extends object>(
  entries: readonly Entry[],
  fieldsOf: (entry: Entry) => readonly SearchField[],
  text: string,
): ReadonlyMap<Entry, number> {
  // Without a query everything matches, and no texts have to be prepared.
  if (!text.trim()) return new Map(entries.map((entry) => [entry, 0]))

  const earlier = finds.get(entries) ?? []
  const wider = earlier.findLast((find) => find.text === text || isNarrowerSearch(text, find.text))
  if (wider?.text === text) return wider.matches as ReadonlyMap<Entry, number>

  const matches = new Map<Entry, number>()
  for (const entry of (wider?.matches.keys() as Iterable<Entry> | undefined) ?? entries) {
    const score = getSearchMatchScore(text, fieldsOf(entry))
    if (score !== null) matches.set(entry, score)
  }
  // Matches for single characters are kept: there are few of them, and they are needed again.
  finds.set(entries, [...earlier.filter((find) => find.text.length === 1), { text, matches }])
  return matches
}

/** Whether a longer query can only match entries that the earlier one matched. */
export function isNarrowerSearch(longer: string, before: string): boolean {
  const words = takeApart(longer)
  return splitWords(before).every(
    (word, index) => normalizeSegment(word) && words[index]?.lower.startsWith(word),
  )
}

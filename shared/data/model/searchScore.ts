import { foldText } from '../../utils/foldText'

/** Ranking of models and providers in every search box: lower is better, null is no match. */
export interface SearchField {
  readonly value?: string
  /** 0 is the strongest. */
  weight: number
  /** "g4m" may find "GPT-4o mini". */
  allowAbbreviation: boolean
}

/** "GPT-4o mini" and "gpt4omini" are the same to someone who types. */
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

/** Lists keep their fields while someone types, so their texts are taken apart only once; the strongest stand first. */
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
      // The id of a service is often its name as well.
      .filter(({ lower, allowAbbreviation }, index, all) => {
        const first = all.findIndex((form) => form.lower === lower)
        return first === index || (allowAbbreviation && !all[first]!.allowAbbreviation)
      })
    formsByFields.set(fields, forms)
  }
  return forms
}

/** How far the keyword's characters, met in order, spread over the text. */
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

/** What somebody types is looked for in thousands of entries, and taken apart only once. */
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
    // What can't be better any more isn't looked for.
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

/** Every keyword must match somewhere. */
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
 * The entries that match, in their order, with their scores. Keep the identity of the list, and always ask with the same
 * fields: then each letter looks only among those that the ones before it have left.
 */
export function findMatches<Entry extends object>(
  entries: readonly Entry[],
  fieldsOf: (entry: Entry) => readonly SearchField[],
  text: string,
): ReadonlyMap<Entry, number> {
  // Names are taken apart only once somebody looks for one.
  if (!text.trim()) return new Map(entries.map((entry) => [entry, 0]))

  const earlier = finds.get(entries) ?? []
  const wider = earlier.findLast((find) => find.text === text || isNarrowerSearch(text, find.text))
  if (wider?.text === text) return wider.matches as ReadonlyMap<Entry, number>

  const matches = new Map<Entry, number>()
  for (const entry of (wider?.matches.keys() as Iterable<Entry> | undefined) ?? entries) {
    const score = getSearchMatchScore(text, fieldsOf(entry))
    if (score !== null) matches.set(entry, score)
  }
  // First letters are few, and come again.
  finds.set(entries, [...earlier.filter((find) => find.text.length === 1), { text, matches }])
  return matches
}

/** True when nothing matches the longer text that doesn't match what was typed before it. */
export function isNarrowerSearch(longer: string, before: string): boolean {
  const words = takeApart(longer)
  return splitWords(before).every(
    (word, index) => normalizeSegment(word) && words[index]?.lower.startsWith(word),
  )
}

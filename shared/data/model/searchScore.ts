/** Ranking of models and providers in every search box: lower is better, null is no match. */
export interface SearchField {
  readonly value?: string
  /** 0 is the strongest. */
  weight: number
  /** "g4m" may find "GPT-4o mini". */
  allowAbbreviation: boolean
}

/** "GPT-4o mini" and "gpt4omini" are the same to someone who types. */
const normalizeSegment = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '')

/** "Claude Sonnet 4" → "cs4" */
const tokenInitials = (text: string) =>
  text
    .split(/[^\p{L}\p{N}]+/u)
    .map((token) => token.charAt(0).toLowerCase())
    .join('')

interface SearchForms {
  lower: string
  segment: string
  initials: string
}

/** Lists keep their fields while someone types, so each text is taken apart only once. */
const formsByField = new WeakMap<SearchField, SearchForms>()

function formsOf(field: SearchField, value: string): SearchForms {
  let forms = formsByField.get(field)
  if (!forms) {
    forms = { lower: value.toLowerCase(), segment: normalizeSegment(value), initials: tokenInitials(value) }
    formsByField.set(field, forms)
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

function takeApart(text: string): readonly Keyword[] {
  if (typed.text !== text) {
    const words = text.toLowerCase().split(/\s+/).filter(Boolean)
    typed = { text, keywords: words.map((lower) => ({ lower, segment: normalizeSegment(lower) })) }
  }
  return typed.keywords
}

function getKeywordMatchScore({ lower, segment }: Keyword, fields: readonly SearchField[]): number | null {
  if (!segment) return null
  let best = Infinity
  const consider = (position: number | null, base: number) => {
    if (position !== null && position >= 0) best = Math.min(best, base + position)
  }
  for (const field of fields) {
    const { value, allowAbbreviation } = field
    const base = field.weight * 100
    // What can't be better any more isn't looked for.
    if (!value || best <= base) continue
    const forms = formsOf(field, value)
    consider(forms.lower.indexOf(lower), base)
    if (best > base + 1000) consider(forms.segment.indexOf(segment), base + 1000)
    if (!allowAbbreviation) continue
    if (best > base + 1500) consider(forms.initials.indexOf(segment), base + 1500)
    if (best > base + 2000) consider(getOrderedCharacterMatchSpan(segment, forms.segment), base + 2000)
  }
  return best === Infinity ? null : best
}

/** Every keyword must match somewhere. */
export function getSearchMatchScore(keywords: string, fields: readonly SearchField[]): number | null {
  let total = 0
  for (const keyword of takeApart(keywords)) {
    const score = getKeywordMatchScore(keyword, fields)
    if (score === null) return null
    total += score
  }
  return total
}

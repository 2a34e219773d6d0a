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

/** The keyword comes in lower case. */
function getKeywordMatchScore(keyword: string, fields: readonly SearchField[]): number | null {
  const segment = normalizeSegment(keyword)
  if (!segment) return null
  let best = Infinity
  const consider = (base: number, position: number | null) => {
    if (position !== null && position >= 0) best = Math.min(best, base + position)
  }
  for (const field of fields) {
    const { value, weight, allowAbbreviation } = field
    if (!value) continue
    const forms = formsOf(field, value)
    consider(weight * 100, forms.lower.indexOf(keyword))
    consider(1000 + weight * 100, forms.segment.indexOf(segment))
    if (!allowAbbreviation) continue
    consider(1500 + weight * 100, forms.initials.indexOf(segment))
    consider(2000 + weight * 100, getOrderedCharacterMatchSpan(segment, forms.segment))
  }
  return best === Infinity ? null : best
}

/** Every keyword must match somewhere. */
export function getSearchMatchScore(keywords: string, fields: readonly SearchField[]): number | null {
  let total = 0
  for (const keyword of keywords.toLowerCase().split(/\s+/).filter(Boolean)) {
    const score = getKeywordMatchScore(keyword, fields)
    if (score === null) return null
    total += score
  }
  return total
}

import {
  BEDROCK_REVISION_PATTERN,
  BEDROCK_VENDOR_DOTTED,
  stripVariantQuantDateSuffixes,
} from './normalizeModelId'

/**
 * The display name of a model that a provider lists under a raw id. A snapshot or variant of a known model
 * carries what sets it apart: "GPT-4o (2024-08-06)", "Qwen: Qwen3 8B".
 */
export function deriveResolvedModelName(
  rawId: string,
  curatedName?: string | null,
  canonicalApiId?: string | null,
): string {
  if (curatedName && canonicalApiId && rawId === canonicalApiId) return curatedName

  const segments = rawId.split('/')
  const leaf = segments.pop()!
  const vendorPrefix = BEDROCK_VENDOR_DOTTED.exec(leaf.toLowerCase())?.[0] ?? ''
  const tail = leaf.slice(vendorPrefix.length)

  let name = prettifyIdSegment(tail)
  if (curatedName) {
    const suffix = trailingRemainder(tail)
    name = suffix ? `${curatedName} (${suffix})` : curatedName
  }
  const namespaces = segments.map(titleCaseIdToken)
  if (vendorPrefix) namespaces.push(vendorPrefix.slice(0, -1))
  return [...namespaces, name].join(': ')
}

/** Date and variant at the end of an id: "claude-sonnet-4-20250514-v1:0" → "20250514-v1:0" */
function trailingRemainder(tail: string): string {
  const lower = tail.toLowerCase()
  const base = stripVariantQuantDateSuffixes(
    stripVariantQuantDateSuffixes(lower).replace(BEDROCK_REVISION_PATTERN, ''),
  )
  return tail.slice(base.length).replace(/^[-_: (]+|\)$/g, '')
}

const ABBREVIATIONS = new Set(['ai', 'asr', 'bge', 'glm', 'gpt', 'it', 'ocr', 'oss', 'tts', 'vl', 'xl'])
const BRANDS: Readonly<Record<string, string>> = {
  openai: 'OpenAI',
  deepseek: 'DeepSeek',
  minimax: 'MiniMax',
  moonshotai: 'MoonshotAI',
  xai: 'xAI',
}

/** Readable form of an id: "claude-opus-4-1" → "Claude Opus 4.1"; capitals are kept. */
const prettifyIdSegment = (segment: string) =>
  segment
    .replace(/(?<=[-_]\d{1,2})[-_](?=\d{1,2}(?:[-_]|$))/g, '.')
    .split(/[-_\s]+/)
    .filter(Boolean)
    .map(titleCaseWord)
    .join(' ')

const titleCaseIdToken = (token: string) =>
  token
    .split(/[-_\s]+/)
    .filter(Boolean)
    .map(titleCaseWord)
    .join(' ')

function titleCaseWord(word: string): string {
  const brand = Object.hasOwn(BRANDS, word) && BRANDS[word]
  if (brand) return brand
  if (ABBREVIATIONS.has(word) || /^\d+(?:\.\d+)?b$/.test(word)) return word.toUpperCase()
  return word.charAt(0).toUpperCase() + word.slice(1)
}

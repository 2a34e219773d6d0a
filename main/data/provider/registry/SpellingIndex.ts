import {
  BEDROCK_REVISION_PATTERN,
  DATE_SNAPSHOT_PATTERN,
  getFamilyName,
  stripVariantQuantDateSuffixes,
} from '@shared/data/model/normalizeModelId'

/** Other words for the same model: its newest release, its first one, one of a day. */
const RELEASE =
  /-(?:latest|00\d|(?:preview-|exp-)?(?:\d\d-20\d\d|\d\d-\d\d)|\d{6}|v(?:[012](?:[.-]\d)?|\d\.0))$/
/** The same weights for another use, on other machines or with another context. */
const OFFER =
  /-(?:preview|exp|experimental|beta|instruct|it|base|8192|chat|hf|maas|basic|cloud|qat|turbo|fast|highspeed|versatile|instant|lite|tput|terminus|mlx|\d+bit|\d+[km]|i?q\d(?:-\w+)*|mxfp4|nvfp4|fp4)$/
/** "-8b", "-8x7b", "-235b-a22b", "-17b-128e", "-e4b" */
const SIZE = /-(?:(?:\d+x)?\d+(?:\.\d+)?[bmt]|a\d+(?:\.\d+)?b|\d+e|e\d+b)(?=-|$)/g

/**
 * Finds records by any id that a service may list them under. What an id has too much is taken off piece by piece,
 * so that the closest record is met first: "gpt-4o-search-preview-2025-03-11" is gpt-4o-search-preview, and not gpt-4o.
 * Of several records for one name the first counts.
 */
export class SpellingIndex<Item> {
  private readonly exact = new Map<string, Item>()
  private readonly found = new Map<string, Item | undefined>()
  private names?: Map<string, Item>

  /** With `relatives`, a model is also known by others of its family that differ in size or offer alone. */
  constructor(
    entries: Iterable<readonly [id: string, item: Item]>,
    private readonly relatives = false,
  ) {
    for (const [id, item] of entries) addOnce(this.exact, id.toLowerCase(), item)
  }

  find(id: string): Item | undefined {
    if (this.found.has(id)) return this.found.get(id)
    const item = this.findExact(id) ?? this.findByName(id.toLowerCase())
    // Ids come from outside; a provider that lists endless ones must not fill the memory.
    if (this.found.size >= 20_000) this.found.clear()
    this.found.set(id, item)
    return item
  }

  /** By one of the ids that the records name, perhaps with a maker before it. */
  findExact(id: string): Item | undefined {
    const lower = id.toLowerCase()
    return this.exact.get(lower) ?? this.exact.get(lower.split('/').at(-1)!)
  }

  private findByName(id: string): Item | undefined {
    const names = (this.names ??= this.indexNames())
    const full = plainName(id)
    const starts = this.relatives ? [full, full.replace(SIZE, '')] : [full]
    for (const start of starts) {
      for (const name of shorterNames(start, this.relatives)) {
        const item = names.get(comparable(name))
        if (item !== undefined) return item
      }
    }
    return undefined
  }

  /** A record's own name goes before any that is shorter than another's. */
  private indexNames(): Map<string, Item> {
    const names = new Map<string, Item>()
    const all = [...this.exact].map(
      ([id, item]) => [[...shorterNames(plainName(id), this.relatives)], item] as const,
    )
    const longest = Math.max(0, ...all.map(([shorter]) => shorter.length))
    for (let depth = 0; depth < longest; depth++) {
      for (const [shorter, item] of all) {
        const name = shorter[depth]
        if (name) addOnce(names, comparable(name), item)
      }
    }
    return names
  }
}

function addOnce<Item>(map: Map<string, Item>, key: string, item: Item): void {
  if (!map.has(key)) map.set(key, item)
}

/** Without the wrapping of aggregators and clouds: "accounts/fireworks/models/glm-4p6" → "glm-4.6". */
const plainName = (id: string): string =>
  // Bedrock's "deepseek.r1" would be nothing but "r1".
  getFamilyName(id.replace(/^(?:[a-z]+\.)?deepseek\.(?=[rv]\d)/, 'deepseek-'))
    .replace(BEDROCK_REVISION_PATTERN, '')
    .replace(/^(?:open-(?=mi[sx]tral)|c4ai-)/, '')
    .replace(/(?<=\d)p(?=\d)/g, '.')
    .replace(/[@:_ ]/g, '-')

function* shorterNames(name: string, withOffers: boolean): Generator<string> {
  for (let next: string | undefined = name; next; next = shorten(next, withOffers)) yield next
}

/** By one ending; undefined when there is none to take off. */
function shorten(name: string, withOffers: boolean): string | undefined {
  for (const ending of withOffers
    ? [DATE_SNAPSHOT_PATTERN, RELEASE, OFFER]
    : [DATE_SNAPSHOT_PATTERN, RELEASE]) {
    const rest = name.replace(ending, '')
    if (rest && rest !== name) return rest
  }
  const rest = stripVariantQuantDateSuffixes(name)
  return rest === name ? undefined : rest
}

/** "Llama-v3.1", "llama3.1" and "llama-3-1" are one name. Makers also moved the version: "claude-4-sonnet". */
const comparable = (name: string): string =>
  name
    .replaceAll('.', '-')
    .replace(/(?<=[a-z])-v?(?=\d)/g, '')
    .replace(/^(claude|gemini)-([a-z]+)(\d(?:-\d)?)(?!\d)/, '$1$3-$2')

/**
 * Model ids have many spellings: "openai/gpt-4o:free", "us.anthropic.claude-sonnet-4-20250514-v1:0", "qwen3:8b-fp16".
 * The rules here remove prefixes and suffixes, so that ids can be compared.
 */

/** A longer prefix comes before any shorter one that it begins with. */
const COMMON_AGGREGATOR_PREFIXES = [
  'aihubmix-',
  'aihub-',
  'ahm-',
  'alicloud-',
  'azure-',
  'baidu-',
  'cbs-',
  'cc-',
  'sf-',
  's-',
  'bai-',
  'web-',
  'deepinfra-',
  'groq-',
  'nvidia-',
  'sophnet-',
  'zai-org-',
  'zai-',
  'lucidquery-',
  'lucidnova-',
  'lucid-',
  'siliconflow-',
  'chutes-',
  'huoshan-',
  'meta-',
  'cohere-',
  'coding-',
  'dmxapi-',
  'perplexity-',
  'ai21-',
  'openai-',
  'dmxapi_',
  'aistudio_',
] as const

const PREFIX_EXPANSIONS = [['mm-', 'minimax-']] as const

const COLON_VARIANT_SUFFIXES = [
  ':free',
  ':nitro',
  ':extended',
  ':beta',
  ':preview',
  ':thinking',
  ':exacto',
  ':latest',
  ':cloud',
] as const

const HYPHEN_VARIANT_SUFFIXES = [
  '-free',
  '-search',
  '-online',
  '-think',
  '-reasoning',
  '-classic',
  '-low',
  '-high',
  '-minimal',
  '-nothink',
  '-no-think',
  '-ssvip',
  '-thinking',
  '-nothinking',
  '-aliyun',
  '-huoshan',
  '-tee',
  '-cc',
  '-fw',
  '-di',
  '-t',
  '-reverse',
] as const

const PAREN_VARIANT_SUFFIXES = ['(free)', '(beta)', '(preview)', '(thinking)'] as const

/** "no-think" is one word: taking "-think" off would leave a stray "no". */
const PROTECTED_COMPOUND_PREFIXES = ['non', 'no', 'pre', 'anti', 'post'] as const

const QUANTIZATION_SUFFIXES = ['-fp8', '-fp16', '-bf16', '-awq', '-int4', '-int8', '-gguf', '-gptq'] as const

const PARAMETER_SIZE_PATTERN = /-(\d+(?:\.\d+)?b)(?=-|$)/i
const COLON_VARIANT_TAG_PATTERN = /^(?:\d+(?:[.x]\d+)*b(?:$|[-.])|q\d|iq\d|fp16|bf16|f16)/i

const MONTH = '(?:0[1-9]|1[0-2])'
const DAY = '(?:[0-2]\\d|3[01])'
export const DATE_SNAPSHOT_PATTERN = new RegExp(
  `-(?:20\\d{2}-${MONTH}-${DAY}|20\\d{2}${MONTH}${DAY}|2\\d${MONTH}${DAY}|${MONTH}${DAY}|2\\d${MONTH})$`,
)

const BEDROCK_VENDOR = 'anthropic|amazon|meta|google|mistralai|cohere|openai|ai21|microsoft|nvidia'
const BEDROCK_DOTTED_VENDOR = `${BEDROCK_VENDOR}|deepseek|minimax|mistral|moonshot|moonshotai|qwen|writer|xai|zai`
/** Region words, then the vendor: "us.anthropic.", "us-gov.anthropic." */
export const BEDROCK_VENDOR_DOTTED = new RegExp(`^(?:[a-z]+(?:-gov)?\\.)*(?:${BEDROCK_DOTTED_VENDOR})\\.`)
const BEDROCK_VENDOR_DASH = new RegExp(`^(?:${BEDROCK_VENDOR})--?`)
export const BEDROCK_REVISION_PATTERN = /(?:[-_]v?\d+)?:\d+$/i

interface VariantSuffixOptions {
  colonSuffixes?: readonly string[]
  hyphenSuffixes?: readonly string[]
  parenSuffixes?: readonly string[]
  /** Ids whose suffix belongs to the name and is kept. */
  officialModelsWithSuffix?: ReadonlySet<string>
}

/** Removes at most one variant suffix; case-sensitive. */
export function stripVariantSuffixes(modelId: string, options: VariantSuffixOptions = {}): string {
  if (options.officialModelsWithSuffix?.has(modelId)) return modelId

  const colon = modelId.lastIndexOf(':')
  const colonSuffixes: readonly string[] = options.colonSuffixes ?? COLON_VARIANT_SUFFIXES
  if (colon > 0 && colonSuffixes.includes(modelId.slice(colon))) return modelId.slice(0, colon)

  for (const suffix of options.hyphenSuffixes ?? HYPHEN_VARIANT_SUFFIXES) {
    if (!modelId.endsWith(suffix)) continue
    const rest = modelId.slice(0, -suffix.length)
    const isCompound = PROTECTED_COMPOUND_PREFIXES.some((word) => rest === word || rest.endsWith(`-${word}`))
    if (!isCompound) return rest
  }

  for (const suffix of options.parenSuffixes ?? PAREN_VARIANT_SUFFIXES) {
    if (modelId.endsWith(suffix)) return modelId.slice(0, -suffix.length).replace(/ $/, '')
  }
  return modelId
}

/**
 * The comparable base name of a model id. Applying it again changes nothing.
 *
 *     normalizeModelId('azure-GPT-4o-2024-08-06')                      → 'gpt-4o'
 *     normalizeModelId('qwen3:8b-fp16', { keepParameterSize: true })   → 'qwen3-8b'
 */
export function normalizeModelId(modelId: string, { keepParameterSize = false } = {}): string {
  // Replacing "_" or "." can reveal another prefix or date, so this repeats until nothing changes.
  return untilStable(modelId, (id) => {
    let base = stripVendorWrapping(lastSegment(id, '/').toLowerCase())
    base = keepSomething(base, base.replace(BEDROCK_REVISION_PATTERN, ''))
    for (const [short, long] of PREFIX_EXPANSIONS) {
      if (base.startsWith(short)) base = long + base.slice(short.length)
    }
    if (keepParameterSize) base = colonVariantTagToHyphen(base)
    base = untilStable(base, (name) => {
      const stripped = stripVariantQuantDateSuffixes(name)
      return keepParameterSize
        ? stripped
        : keepSomething(stripped, stripped.replace(PARAMETER_SIZE_PATTERN, ''))
    })
    return normalizeVersionSeparators(base).replaceAll('_', '-')
  })
}

/**
 * Removes what vendors add around a model name: "azure-gpt-4o" → "gpt-4o", "us.anthropic.claude-sonnet-4" →
 * "claude-sonnet-4", "claude-opus-5@default" (Vertex AI) → "claude-opus-5". Expects lower case.
 */
const stripVendorWrapping = (baseName: string): string =>
  untilStable(baseName.replace(/(?<=.)@default$/, ''), (name) => {
    const aggregator = COMMON_AGGREGATOR_PREFIXES.find((prefix) => name.startsWith(prefix))
    const bare = aggregator ? keepSomething(name, name.slice(aggregator.length)) : name
    return keepSomething(bare, bare.replace(BEDROCK_VENDOR_DOTTED, '').replace(BEDROCK_VENDOR_DASH, ''))
  })

export function stripVariantQuantDateSuffixes(name: string): string {
  let rest = keepSomething(name, stripVariantSuffixes(name))
  const quantization = QUANTIZATION_SUFFIXES.find((suffix) => rest.endsWith(suffix))
  if (quantization) rest = keepSomething(rest, rest.slice(0, -quantization.length))
  return keepSomething(rest, rest.replace(DATE_SNAPSHOT_PATTERN, ''))
}

/**
 * Last segment of a model id in lower case, without the suffixes of free and cloud offers. Unlike the normalised id it
 * keeps version, size and variant, which the rules for model families need.
 */
export function getLowerBaseModelName(id: string, delimiter = '/'): string {
  const isFireworks = id.toLowerCase().startsWith('accounts/fireworks/models/')
  // Fireworks writes "kimi-k2p5" for K2.5.
  const readable = isFireworks ? id.replace(/(?<=\d)p(?=\d)/g, '.') : id
  return lastSegment(readable, delimiter)
    .toLowerCase()
    .replace(/:free$/, '')
    .replace(/\(free\)$/, '')
    .replace(/:cloud$/, '')
}

/** Model name for the rules about model families, without the prefixes of aggregators and clouds. */
export const getFamilyName = (modelId: string): string => stripVendorWrapping(getLowerBaseModelName(modelId))

/** These aggregators name models "vendor-model-…", so the first word alone is the group. */
const SINGLE_WORD_GROUP_PROVIDERS = ['aihubmix', 'silicon', 'ocoolai', 'o3', 'dmxapi']

/** The group of a new model: "qwen/qwen3-8b" → "qwen", "gpt-4o-mini" → "gpt-4o". */
export function getDefaultGroupName(modelId: string, providerId?: string): string {
  // Servers on Windows use the path of the model's file as its id.
  const id = modelId.toLowerCase().split('\\').at(-1)!
  const takesOneWord = SINGLE_WORD_GROUP_PROVIDERS.includes(providerId?.toLowerCase() ?? '')
  for (const delimiter of takesOneWord ? ['/', ' ', '-', '_', ':'] : ['/', ' ', ':']) {
    if (id.includes(delimiter)) return id.slice(0, id.indexOf(delimiter))
  }
  for (const delimiter of takesOneWord ? [] : ['-', '_']) {
    if (id.includes(delimiter)) return id.split(delimiter).slice(0, 2).join('-')
  }
  return id
}

/** A local model's tag reads like a name segment: "qwen3:8b" → "qwen3-8b". */
const colonVariantTagToHyphen = (name: string) =>
  name.replace(/:(.+)$/, (all, tag: string) => (COLON_VARIANT_TAG_PATTERN.test(tag) ? `-${tag}` : all))

/** Unifies version numbers: "claude-3.5" and "claude-3_5" become "claude-3-5". */
const normalizeVersionSeparators = (name: string) => name.replace(/(?<=\d)[._](?=\d)/g, '-')

const lastSegment = (id: string, delimiter: string) => id.split(delimiter).at(-1)!

/** Keeps a name of which nothing would be left. */
const keepSomething = (before: string, after: string) => after || before

function untilStable(value: string, step: (value: string) => string): string {
  for (;;) {
    const next = step(value)
    if (next === value) return value
    value = next
  }
}

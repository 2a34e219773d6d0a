import { inferReasoningOwnedBy } from '@shared/data/model/modelOwner'
import { getLowerBaseModelName } from '@shared/data/model/normalizeModelId'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model/uniqueModelId'

import { GPT_LOGOS, type LetterLogo, MODEL_LETTER_LOGOS, PROVIDER_LETTER_LOGOS } from './letterLogos'

/** Names a logo without loading it. */
export interface IconRef {
  kind: 'provider' | 'model'
  key: string
}

export const providerIconRef = (key: string): IconRef => ({ kind: 'provider', key })
export const modelIconRef = (key: string): IconRef => ({ kind: 'model', key })

/** The provider logos that there are, in the order in which users choose among them. */
export const PROVIDER_ICON_META_CATALOG: Readonly<Record<string, Pick<LetterLogo, 'name'>>> = {
  openai: { name: 'OpenAI' },
  anthropic: { name: 'Anthropic' },
  google: { name: 'Google' },
  'aws-bedrock': { name: 'AWS Bedrock' },
  azureai: { name: 'Azure' },
  cohere: { name: 'Cohere' },
  deepseek: { name: 'DeepSeek' },
  github: { name: 'GitHub' },
  grok: { name: 'Grok' },
  groq: { name: 'Groq' },
  huggingface: { name: 'Hugging Face' },
  mcp: { name: 'Model Context Protocol' },
  meta: { name: 'Meta' },
  minimax: { name: 'MiniMax' },
  mistral: { name: 'Mistral' },
  moonshot: { name: 'Moonshot' },
  nvidia: { name: 'NVIDIA' },
  ollama: { name: 'Ollama' },
  openrouter: { name: 'OpenRouter' },
  perplexity: { name: 'Perplexity' },
  qwen: { name: 'Qwen' },
  'z-ai': { name: 'Z.ai' },
  zentriin: { name: 'ZentriIN' },
  zhipu: { name: 'Zhipu' },
  ...PROVIDER_LETTER_LOGOS,
}

/** Providers whose logo goes by another name than theirs. */
const keyOfProvider: Readonly<Record<string, string>> = {
  aionly: 'ai-only',
  'azure-openai': 'azureai',
  copilot: 'github-copilot',
  gateway: 'vercel',
  gemini: 'google',
  'grok-cli': 'grok',
  'minimax-global': 'minimax',
  'openai-codex': 'openai',
  opencode: 'open-code-go',
  ovms: 'intel',
  qwenlm: 'qwen',
  stepfun: 'step',
  vertexai: 'google',
  voyageai: 'voyage',
  yi: 'zero-one',
  zai: 'z-ai',
  zentriai: 'zentriin',
}

/** The logo of a provider by its id, or by a logo's own key; nothing when there is none. */
export function resolveProviderIconRef(id: string): IconRef | undefined {
  const key = keyOfProvider[id] ?? id
  return Object.hasOwn(PROVIDER_ICON_META_CATALOG, key) ? providerIconRef(key) : undefined
}

const keyOfOwner: Readonly<Record<string, string>> = {
  '01-ai': 'yi',
  alibaba: 'qwen',
  amazon: 'aws',
  anthropic: 'anthropic',
  baai: 'baai',
  baichuan: 'baichuan',
  baidu: 'baiducloud',
  'black-forest-labs': 'flux',
  bytedance: 'doubao',
  cohere: 'cohere',
  deepseek: 'deepseek',
  google: 'gemini',
  jina: 'jina',
  meituan: 'longcat',
  meta: 'meta',
  microsoft: 'microsoft',
  minimax: 'minimax',
  mistralai: 'mistral',
  moonshotai: 'kimi',
  nvidia: 'nvidia',
  openai: 'openai',
  perplexity: 'perplexity',
  stepfun: 'stepfun',
  tencent: 'tencent',
  xai: 'grok',
  xiaomi: 'mimo',
  zhipu: 'glm',
}

/** Providers that serve nothing but their own models, whatever these are called. */
const ownerOfProvider: Readonly<Record<string, string>> = {
  anthropic: 'anthropic',
  'claude-code': 'anthropic',
  cohere: 'cohere',
  deepseek: 'deepseek',
  gemini: 'google',
  grok: 'xai',
  mistral: 'mistralai',
  moonshot: 'moonshotai',
  openai: 'openai',
  'openai-codex': 'openai',
  perplexity: 'perplexity',
}

const refOfOwner = (owner: string | undefined) => {
  const key = owner && keyOfOwner[owner]
  return key ? modelIconRef(key) : undefined
}

/** Families with a logo of their own, whoever made them. The longer names come first. */
const familyKeys = [...GPT_LOGOS.keys(), ...Object.keys(MODEL_LETTER_LOGOS)].toSorted(
  (a, b) => b.length - a.length,
)

function findFamilyKey(name: string): string | undefined {
  // Without dates such as that of "gpt-4-1106", which is no 4.1.
  const letters = name.replaceAll(/-\d{4}(?!\d)|[^a-z\d]/g, '')
  return familyKeys.find((key) => key.length > 2 && letters.startsWith(key))
}

/** The logo of a model by its lower-case base name. */
function resolveModelIconRef(name: string): IconRef | undefined {
  const family = findFamilyKey(name)
  return family ? modelIconRef(family) : refOfOwner(inferReasoningOwnedBy(name))
}

/** The same, where the provider helps with names that tell nothing. */
function resolveIconRef(name: string, providerId: string): IconRef | undefined {
  return resolveModelIconRef(name) ?? (name ? refOfOwner(ownerOfProvider[providerId]) : undefined)
}

/** What the logo of a model depends on. */
export interface ModelWithLogo {
  id?: string | undefined
  name?: string | undefined
  apiModelId?: string | undefined
  providerId?: string | undefined
  provider?: string | undefined
}

export function getModelLogoRef(model: ModelWithLogo | undefined, providerId?: string): IconRef | undefined {
  if (!model) return undefined
  const { apiModelId, id = '', name = '' } = model
  const modelId = apiModelId ?? (isUniqueModelId(id) ? parseUniqueModelId(id).modelId : id)
  const provider = providerId ?? model.providerId ?? model.provider
  const resolve = (text: string) => {
    const baseName = getLowerBaseModelName(text)
    return provider ? resolveIconRef(baseName, provider) : resolveModelIconRef(baseName)
  }
  return resolve(modelId) ?? resolve(name)
}
